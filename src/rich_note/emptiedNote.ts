import { noteRoot } from './noteRoot.ts'

/** Lines and formats that the browser leaves when somebody deletes all text. */
const LEFTOVERS = 'p, div, br, b, i, u, span, font'

/** Lets an emptied note show its placeholder: what the browser leaves in it would hide that. */
export function showPlaceholderWhenEmptied() {
  const root = noteRoot()
  let leftovers: ChildNode[] = []
  root.addEventListener('blur', () => {
    if (root.textContent.trim() || root.querySelector(`[class], :not(${LEFTOVERS})`)) return
    leftovers = [...root.childNodes]
    root.replaceChildren()
  })
  root.addEventListener('focus', () => {
    // Undoing puts the text back into these very elements.
    if (!root.hasChildNodes()) root.append(...leftovers)
  })
}
