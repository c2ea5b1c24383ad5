import { afterEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ensureBlockIds } from '../../editing/blockIds.ts'
import { drawTable } from '../../testing/drawTable.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { selectedLines, selectLines } from '../selection/lineSelection.ts'
import TableControls from './TableControls.tsx'
import { measureTable } from './tableLayout.ts'

afterEach(() => document.body.replaceChildren())

function openTable(html: string) {
  const editor = openMemo(`<p>above</p><table>${html}</table>`)
  ensureBlockIds(editor)
  return { editor, frame: editor.view.dom.querySelector<HTMLElement>('.richkit-table')! }
}

test('a handle selects its line alone, also beside a merged cell and when text was written above', async () => {
  const { editor, frame } = openTable(
    '<tr><td>a</td><td>b</td></tr><tr><td rowspan="2">c</td><td>d</td></tr><tr><td>e</td></tr>',
  )
  await render(<TableControls editor={editor} frame={frame} hasPointer />)
  const handle = (number: number) => page.getByRole('button', { name: `Row ${number}`, exact: true })
  await expect.element(handle(3)).toBeInTheDocument()
  editor.commands.insertContentAt(1, 'far ')
  await handle(3).click()
  expect(selectedLines(editor.state)?.indices).toEqual([2])
  editor.commands.insertContentAt(1, 'far ')
  await handle(3).click()
  expect(selectedLines(editor.state)).toBeNull()
})

test('below a title over all columns, a column is inserted where its button is, and deleted alone', async () => {
  const { editor, frame } = openTable(
    '<tr><td colspan="3">t</td></tr><tr><td>a</td><td>b</td><td>c</td></tr>',
  )
  await render(<TableControls editor={editor} frame={frame} hasPointer />)
  await page.getByRole('button', { name: 'Insert a column' }).nth(1).click()
  expect(drawTable(editor.state.doc)).toBe('tttt/a.bc')
  await page.getByRole('button', { name: 'Column 3', exact: true }).click()
  await page.getByRole('button', { name: 'Delete column' }).click()
  expect(drawTable(editor.state.doc)).toBe('ttt/a.c')
})

test('the colours for the background of a row close after a choice', async () => {
  const { editor, frame } = openTable('<tr><td>a</td></tr>')
  await render(<TableControls editor={editor} frame={frame} hasPointer />)
  await page.getByRole('button', { name: 'Row 1', exact: true }).click()
  await page.getByRole('button', { name: 'Background color' }).click()
  const colors = page.getByRole('group', { name: 'Background', exact: true })
  await colors.getByRole('button').nth(3).click()
  await expect.element(colors).not.toBeInTheDocument()
  expect(frame.querySelector('td')!.style.backgroundColor).not.toBe('')
})

test('each button at a corner inserts its own line', async () => {
  const { editor, frame } = openTable('<tr><td colwidth="60">a</td><td colwidth="60">b</td></tr>')
  await render(<TableControls editor={editor} frame={frame} hasPointer />)
  const size = () => `${frame.querySelectorAll('tr').length} × ${frame.querySelector('tr')!.children.length}`
  for (const [name, at, after] of [
    ['Insert a column', 5, '1 × 3'],
    ['Insert a row', 1, '2 × 3'],
    ['Insert a row', 5, '3 × 3'],
    ['Insert a column', 3, '3 × 4'],
  ] as const) {
    await page.getByRole('button', { name }).nth(at).click()
    await expect.poll(size).toBe(after)
  }
  selectLines(editor, { tablePos: 7, orientation: 'row', indices: [0] })
  page
    .getByRole('button', { name: 'Insert a row' })
    .nth(1)
    .element()
    .dispatchEvent(new MouseEvent('click', { bubbles: true }))
  expect(selectedLines(editor.state)).toBeNull()
  expect(editor.view.hasFocus()).toBe(true)
})

/** A table of 20 rows in a page that is scrolled so far that its header is pinned over some of them. */
async function openLongTable() {
  const rows = Array.from({ length: 20 }, (_, row) => `<tr><td colwidth="90">${row}</td></tr>`)
  const table = openTable(`<tr><th colwidth="90">head</th></tr>${rows.join('')}`)
  const scroller = document.body.appendChild(document.createElement('div'))
  scroller.className = 'simple-editor-wrapper--web'
  scroller.style.cssText = 'height: 200px; overflow: auto'
  scroller.append(table.editor.view.dom.parentElement!)
  await expect.poll(() => table.frame.matches('.is-fitting')).toBe(true)
  return { ...table, scroller }
}

test('a row that is dropped on a pinned header goes below it, before the first row in sight, with the caret', async () => {
  const { editor, frame, scroller } = await openLongTable()
  scroller.scrollTop = 200
  await render(<TableControls editor={editor} frame={frame} hasPointer />)
  const layout = measureTable(editor, frame)!
  const inSight = layout.rows.findIndex(({ size }, row) => row > 0 && size > 0)
  const handle = page.getByRole('button', { name: `Row ${inSight + 3}`, exact: true })
  await expect.element(handle).toBeInTheDocument()
  const clientY = frame.getBoundingClientRect().top + layout.rows[0].start + 4
  const dataTransfer = new DataTransfer()
  const drag = (name: string, target: EventTarget) => {
    const event = new DragEvent(name, { dataTransfer, clientY, bubbles: true, cancelable: true })
    target.dispatchEvent(event)
    return event
  }
  const element = handle.element()
  drag('dragstart', element)
  // In WebKit, a drop follows only where this is prevented.
  expect(drag('dragenter', element).defaultPrevented).toBe(true)
  for (const name of ['dragover', 'drop']) drag(name, element)
  drag('dragend', element)
  const texts = [...frame.querySelectorAll('tr')].map(row => row.textContent)
  expect([texts[0], texts[inSight], texts[inSight + 1]]).toEqual(['head', `${inSight + 1}`, `${inSight - 1}`])
  expect(editor.state.selection.$head.parent.textContent).toBe(texts[inSight])
})

test('a row whose drag is given up does not stay selected', async () => {
  const { editor, frame } = openTable('<tr><td>a</td></tr>')
  await render(<TableControls editor={editor} frame={frame} hasPointer />)
  const handle = page.getByRole('button', { name: 'Row 1', exact: true })
  await expect.element(handle).toBeInTheDocument()
  for (const name of ['dragstart', 'dragend'])
    handle.element().dispatchEvent(new DragEvent(name, { dataTransfer: new DataTransfer(), bubbles: true }))
  expect(selectedLines(editor.state)).toBeNull()
})

test('rows under a pinned header have no place for controls', async () => {
  const { editor, frame, scroller } = await openLongTable()
  expect(measureTable(editor, frame)!.isHeaderPinned).toBe(false)
  scroller.scrollTop = 200
  const { isHeaderPinned, rows: shown } = measureTable(editor, frame)!
  expect(isHeaderPinned).toBe(true)
  const [header, ...others] = shown
  expect(others[0].size).toBe(0)
  expect(Math.min(...others.map(({ start }) => start))).toBe(header.start + header.size)
})
