import { commandPanel } from './commandPanel.ts'
import { type ContainerFrame, openContainerFrame } from './containerFrame.ts'
import { divideRoom } from './divideRoom.ts'

/** Every control of the editor, in the plain document or in a shadow root. */
export function openControlsRoom(room: HTMLElement): () => void {
  let shown: ContainerFrame
  const show = (inShadowRoot: boolean) => {
    shown?.close()
    shown = openContainerFrame(stage, { page: 'devhost/controls/', inShadowRoot })
  }
  const switchTheme = () => shown.frame.contentDocument!.documentElement.classList.toggle('dark')
  const switchWidth = () => shown.frame.classList.toggle('phone')

  const stage = divideRoom(room, [
    commandPanel({
      'Where they live': [
        { label: 'Document', run: () => show(false) },
        { label: 'Shadow root', run: () => show(true) },
      ],
      Look: [
        { label: 'Dark or system', run: switchTheme },
        { label: 'Phone or full width', run: switchWidth },
      ],
    }),
  ])
  show(false)
  return () => shown.close()
}
