import { listenInNote, noteRoot } from './noteRoot.ts'

/** Lines and formats that the browser leaves when somebody deletes all text. */
const LEFTOVERS = 'p, div, br, b, i, u, span, font'

/** Lets an emptied note show its placeholder: what the browser leaves in it would hide that. */
export function showPlaceholderWhenEmptied() {
  listenInNote('blur', () => {
    const root = noteRoot()
    if (root.textContent.trim() || root.querySelector(`[class], :not(${LEFTOVERS})`)) return
    const leftovers = [...root.childNodes]
    root.replaceChildren()
    const putBack = () => {
      // Undoing puts the text back into these very elements.
      if (!root.hasChildNodes()) root.append(...leftovers)
    }
    root.addEventListener('focus', putBack, { once: true })
  })
}
