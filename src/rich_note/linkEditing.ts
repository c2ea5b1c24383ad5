import { listenInNote } from './noteRoot.ts'
import { showOnly } from './ownState.ts'

/** A link under the pointer can be tapped, not edited; those in a description never can be edited again. */
export function keepLinksTappable() {
  const setEditable = (event: Event, editable: string) => {
    const link = event.target
    if (!(link instanceof HTMLAnchorElement)) return
    showOnly(link, ['contenteditable'], () => {
      link.contentEditable = editable
    })
  }
  listenInNote('pointerenter', event => {
    // An address is often pasted under the mouse: the next letters would be lost.
    if (!(event.target as Node).contains(getSelection()!.focusNode)) setEditable(event, 'false')
  })
  listenInNote('pointerleave', event => {
    const isDescription = (event.target as Element).parentElement?.classList.contains('describe')
    // As editable as the note around it, which may be open only for reading.
    if (!isDescription) setEditable(event, 'inherit')
  })
}
