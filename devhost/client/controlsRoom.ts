import { commandPanel, type PanelButton } from './commandPanel.ts'
import { openContainerFrame } from './containerFrame.ts'
import { divideRoom } from './divideRoom.ts'
import { openNativeFrame } from './nativeFrame.ts'

const page = 'devhost/controls/'

type Place = (stage: HTMLElement) => { frame: HTMLIFrameElement; close(): void }

const PLACES: Record<string, Place> = {
  Document: stage => openContainerFrame(stage, { page, inShadowRoot: false }),
  'Shadow root': stage => openContainerFrame(stage, { page, inShadowRoot: true }),
  Phone: stage => openNativeFrame(stage, { page, device: 'iPhone', answers: {} }),
}

/** Every control of the editor: in the plain document, in a shadow root, and on a phone, where panels are sheets. */
export function openControlsRoom(room: HTMLElement): () => void {
  let place = PLACES.Document
  let shown: ReturnType<Place>

  function show(next: Place) {
    shown?.close()
    place = next
    shown = next(stage)
  }
  const places = Object.entries(PLACES).map(
    ([label, each]): PanelButton => ({ label, run: () => show(each), isOn: () => place === each }),
  )
  const stage = divideRoom(room, [commandPanel({ Host: places })])
  show(place)
  return () => shown.close()
}
