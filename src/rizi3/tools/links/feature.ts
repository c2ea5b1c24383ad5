import { Link, Unlink } from 'lucide-react'
import type { Feature, MemoAction } from '../../editing/features.ts'
import { LinkMenus } from './LinkMenus.tsx'

declare module '../../editing/features.ts' {
  interface FeatureActions {
    link: MemoAction
    unlink: MemoAction
  }
}

export const links: Feature = {
  actions: {
    link: {
      text: 'common.link.label',
      icon: Link,
      isAllowed: editor => editor.can().setMark('link'),
      request: editor => void editor.commands.setNewLink(),
    },
    unlink: { text: 'editor.link.remove.label', icon: Unlink, run: chain => chain.unsetLink() },
  },
  frame: { besideText: LinkMenus },
}
