import { lazy } from 'react'
import type { FrameProps } from '../../editing/features.ts'
import { useEditorStore } from '../../shell/editorStore.ts'

const LinkCreateMenu = lazy(() => import('./LinkCreateMenu.tsx'))
const LinkPopover = lazy(() => import('./LinkPopover.tsx'))

/** The form for a link and the menu of a clicked link, while the editor store says that one is open. */
export function LinkMenus({ editor }: FrameProps) {
  const { linkCreateShow, linkClickMenuShow } = useEditorStore(state => state.linkManager)
  if (linkCreateShow) return <LinkCreateMenu editor={editor} />
  return linkClickMenuShow && <LinkPopover editor={editor} />
}
