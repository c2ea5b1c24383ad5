import {
  type GridField,
  type GridRecord,
  type GridSession,
  specOf,
  toStoredValue,
  valueToText,
} from '../../../src/rizi3/grid/core/index.ts'
import { make } from '../make.ts'
import { arrange } from './arrange.ts'
import { directionOf, type tableViews } from './views.ts'

const TYPED = new Set(['text', 'longText', 'number', 'url'])
const MOST_ROWS = 200
const ARROWS = { none: '', asc: ' ↑', desc: ' ↓' }

/** A row on the page. It and its cells last as long as they are shown, since somebody may be typing in one. */
interface Line {
  element: HTMLElement
  /** By column and its type. */
  cells: ReadonlyMap<string, HTMLElement>
  end: HTMLElement
  /** What it shows. */
  record?: GridRecord
  fields?: readonly GridField[]
}

/** The rows of a view as plain text. Cells that hold text or numbers can be written. */
export function tableRows(
  { actions, sendCursor }: GridSession,
  { store, sortBy, hide }: ReturnType<typeof tableViews>,
) {
  const head = make('tr')
  const corner = make('td')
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
  const element = make('main', {}, [make('table', {}, [make('thead', {}, [head]), body]), note, invitation])
  let lines = new Map<string, Line>()
  let headings = new Map<string, HTMLElement>()

  function cell({ rowId }: GridRecord, field: GridField): HTMLElement {
    const { fieldId, uidt } = field
    if (!TYPED.has(specOf(uidt).input ?? '')) return make('td')
    const input = make('input', {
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

  function newHeading(fieldId: string): HTMLElement {
    return make('th', { scope: 'col' }, [
      make('button', { title: 'Sort', onclick: () => void sortBy(fieldId) }),
      make('button', { textContent: '–', title: 'Hide the column', onclick: () => void hide(fieldId) }),
    ])
  }

  function headingOf({ fieldId, name }: GridField): HTMLElement {
    const heading = headings.get(fieldId) ?? newHeading(fieldId)
    const [sort, remove] = heading.children
    sort.textContent = name + ARROWS[directionOf(store.getViewConfig()?.sorts, fieldId)]
    remove.ariaLabel = `Hide ${name}`
    return heading
  }

  function newLine({ rowId }: GridRecord): Line {
    const remove = make('button', {
      textContent: '×',
      title: 'Delete the row',
      ariaLabel: 'Delete the row',
      onclick: () => void actions.deleteRow(rowId).catch(() => {}),
    })
    return { element: make('tr'), cells: new Map(), end: make('td', {}, [remove]) }
  }

  function lineOf(record: GridRecord, fields: readonly GridField[]): Line {
    const line = lines.get(record.rowId) ?? newLine(record)
    if (line.record === record && line.fields === fields) return line
    const cells = new Map<string, HTMLElement>()
    for (const field of fields) {
      const key = `${field.fieldId} ${field.uidt}`
      const place = line.cells.get(key) ?? cell(record, field)
      fill(place, record, field)
      cells.set(key, place)
    }
    arrange(line.element, [...cells.values(), line.end])
    return { ...line, cells, record, fields }
  }

  function show() {
    const { fields, records, allRecords, loading } = store.snapshot()
    headings = new Map(fields.map(field => [field.fieldId, headingOf(field)]))
    arrange(head, [...headings.values(), corner])
    lines = new Map(records.slice(0, MOST_ROWS).map(record => [record.rowId, lineOf(record, fields)]))
    arrange(
      body,
      [...lines.values()].map(line => line.element),
    )
    const isOpening = loading || !fields.length
    invitation.hidden = isOpening || allRecords.length > 0
    note.textContent = records.length > MOST_ROWS ? `and ${records.length - MOST_ROWS} more rows` : ''
    if (!records.length && isOpening) note.textContent = 'Opening the table'
    else if (!records.length && allRecords.length) note.textContent = 'No row matches the filter'
  }
  show()
  return { element, show }
}

function fill(cell: HTMLElement, record: GridRecord, field: GridField) {
  const text = valueToText(record[field.fieldId], field)
  const input = cell.querySelector('input')
  if (!input) {
    cell.textContent = text
    return
  }
  // Nobody's words are replaced while they are typed.
  if (input !== document.activeElement || input.value === input.defaultValue) input.value = text
  input.defaultValue = text
  input.ariaLabel = field.name
}
