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
  let lines = new Map<string, Line>()
  let columns: readonly GridField[] = []
  let query: ViewQuery | null | undefined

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
    if (fields !== columns || query !== store.getViewConfig()) {
      columns = fields
      query = store.getViewConfig()
      head.replaceChildren(make('tr', {}, [...fields.map(heading), make('td')]))
    }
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

/** Gives a parent these children. The one with the focus isn't moved: it would lose it, and never tell of what was typed. */
function arrange(parent: HTMLElement, children: readonly HTMLElement[]) {
  const present = [...parent.children]
  if (present.length === children.length && present.every((child, at) => child === children[at])) return
  const at = children.findIndex(child => child.contains(document.activeElement))
  if (at < 0) return parent.replaceChildren(...children)
  for (const child of present) if (child !== children[at]) child.remove()
  parent.prepend(...children.slice(0, at))
  parent.append(...children.slice(at + 1))
}
