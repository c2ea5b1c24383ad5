/** The element that holds the whole note. */
export function noteRoot(): HTMLElement {
  return document.getElementById('zss_editor_content')!
}

/** Every element of the note that fits the selector, in the order of the text. */
export function inNote(selector: string): HTMLElement[] {
  return [...noteRoot().querySelectorAll<HTMLElement>(selector)]
}
