import { Extension } from '@tiptap/core'

/** Pastes each row as a line where there are no tables, as in the notes of a meeting. Without it, all cells become one word. */
export const TablesAsLines = Extension.create({
  name: 'tablesAsLines',

  transformPastedHTML(html) {
    if (!/<table/i.test(html)) return html
    const { body } = new DOMParser().parseFromString(html, 'text/html')
    for (const table of body.querySelectorAll('table'))
      table.replaceWith(...[...table.rows].map(({ cells }) => lineOf([...cells])))
    return body.innerHTML
  },
})

function lineOf(cells: readonly HTMLElement[]): HTMLElement {
  const line = document.createElement('p')
  for (const cell of cells) {
    for (const paragraph of cell.querySelectorAll('p')) paragraph.replaceWith(...paragraph.childNodes, ' ')
    if (line.hasChildNodes()) line.append(' | ')
    line.append(...cell.childNodes)
  }
  return line
}
