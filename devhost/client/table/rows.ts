import {
  type GridField,
  type GridRecord,
  type GridSession,
  specOf,
  toStoredValue,
  type ViewQuery,
  valueToText,
} from '../../../src/rizi3/grid/core/index.ts'
import { make } from '../make.ts'
import { directionOf, type tableViews } from './views.ts'

const TYPED = new Set(['text', 'longText', 'number', 'url'])
const MOST_ROWS = 200
const ARROWS = { none: '', asc: ' ↑', desc: ' ↓' }

/** The rows of a view as plain text. Cells that hold text or numbers can be written. */
export function tableRows(
  { actions, sendCursor }: GridSession,
  { store, sortBy, hide }: ReturnType<typeof tableViews>,
) {
  const head = make('thead')
  const body = make('tbody')
  const note = make('p')
  const invitation = make('section', { hidden: true }, [
    make('strong', { textContent: 'No rows yet' }),
    'What you write here appears for everybody at once.',
    make('button', {
      textContent: 'Add the first row',
      onclick: () => void actions.addRow().then(() => body.querySelector('input')?.focus()),
    }),
  ])
  const element = make('main', {}, [make('table', {}, [head, body]), note, invitation])
  const shown = new Map<string, { record: GridRecord; line: HTMLTableRowElement }>()
  let columns: readonly GridField[] = []
  let query: ViewQuery | null | undefined

  function cell({ rowId }: GridRecord, field: GridField): HTMLElement {
    const { fieldId, name, uidt } = field
    if (!TYPED.has(specOf(uidt).input ?? '')) return make('td')
    const input = make('input', {
      ariaLabel: name,
      onfocus: () => sendCursor({ focusCell: { rowId, fieldId } }),
      onblur: () => sendCursor({ focusCell: null }),
      onchange: () =>
        void actions.updateCell({ rowId, fieldId, value: toStoredValue(field, input.value) }).catch(() => {}),
      onkeydown(event) {
        if (event.key !== 'Escape') return
        input.value = input.defaultValue
      },
    })
    return make('td', {}, [input])
  }

  function heading({ fieldId, name }: GridField): HTMLElement {
    const sort = make('button', {
      textContent: name + ARROWS[directionOf(query?.sorts, fieldId)],
      title: 'Sort',
      onclick: () => void sortBy(fieldId),
    })
    const remove = make('button', {
      textContent: '–',
      title: 'Hide the column',
      ariaLabel: `Hide ${name}`,
      onclick: () => void hide(fieldId),
    })
    return make('th', { scope: 'col' }, [sort, remove])
  }

  function newLine(record: GridRecord): HTMLTableRowElement {
    const remove = make('button', {
      textContent: '×',
      title: 'Delete the row',
      ariaLabel: 'Delete the row',
      onclick: () => void actions.deleteRow(record.rowId).catch(() => {}),
    })
    return make('tr', {}, [...columns.map(field => cell(record, field)), make('td', {}, [remove])])
  }

  function fill(line: HTMLTableRowElement, record: GridRecord) {
    for (const [place, field] of columns.entries()) {
      const text = valueToText(record[field.fieldId], field)
      const input = line.cells[place].querySelector('input')
      if (!input) line.cells[place].textContent = text
      // Nobody's words are replaced while they are typed.
      else if (input !== document.activeElement || input.value === input.defaultValue) input.value = text
      if (input) input.defaultValue = text
    }
  }

  function show() {
    const { fields, records, allRecords, loading } = store.snapshot()
    if (fields !== columns) {
      columns = fields
      query = undefined
      shown.clear()
      body.replaceChildren()
    }
    if (query !== store.getViewConfig()) {
      query = store.getViewConfig()
      head.replaceChildren(make('tr', {}, [...fields.map(heading), make('td')]))
    }
    const visible = records.slice(0, MOST_ROWS)
    const lines = visible.map(record => {
      const known = shown.get(record.rowId)
      const line = known?.line ?? newLine(record)
      if (known?.record !== record) fill(line, record)
      shown.set(record.rowId, { record, line })
      return line
    })
    const isSame = lines.length === body.rows.length && lines.every((line, at) => body.rows[at] === line)
    if (!isSame) body.replaceChildren(...lines)
    const isOpening = loading || !fields.length
    invitation.hidden = isOpening || allRecords.length > 0
    note.textContent = records.length > MOST_ROWS ? `and ${records.length - MOST_ROWS} more rows` : ''
    if (!records.length && isOpening) note.textContent = 'Opening the table'
    else if (!records.length && allRecords.length) note.textContent = 'No row matches the filter'
  }
  show()
  return { element, show }
}
