/** The element that holds the whole note. Each note has a new one. */
export function noteRoot(): HTMLElement {
  return document.getElementById('zss_editor_content')!
}

/** Every element of the note that fits the selector, in the order of the text. */
export function inNote(selector: string): HTMLElement[] {
  return [...noteRoot().querySelectorAll<HTMLElement>(selector)]
}

/** Listens to an event in whichever note is shown. */
export function listenInNote<Type extends keyof HTMLElementEventMap>(
  type: Type,
  listener: (event: HTMLElementEventMap[Type]) => void,
) {
  const listenIfInNote = (event: HTMLElementEventMap[Type]) => {
    if (event.target instanceof Node && noteRoot().contains(event.target)) listener(event)
  }
  document.addEventListener(type, listenIfInNote as EventListener, true)
}
