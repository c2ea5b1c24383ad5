import type { FrameProps } from '../../editing/features.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { toolOnDemand } from '../../ui/onDemand.ts'

const LinkCreateMenu = toolOnDemand(() => import('./LinkCreateMenu.tsx'))
const LinkPopover = toolOnDemand(() => import('./LinkPopover.tsx'))

/** The form for a link and the menu of a clicked link, while the editor store says that one is open. */
export function LinkMenus({ editor }: FrameProps) {
  const { linkCreateShow, linkClickMenuShow } = useEditorStore(state => state.linkManager)
  if (linkCreateShow) return <LinkCreateMenu editor={editor} />
  return linkClickMenuShow && <LinkPopover editor={editor} />
}
