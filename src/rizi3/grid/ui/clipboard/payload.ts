import { isRecord } from '../../../../common/isRecord.ts'
import {
  type CellValue,
  fieldOptions,
  type GridField,
  type GridOption,
  type GridRecord,
  MAX_FIELDS,
  specOf,
  valueToText,
} from '../../core/index.ts'
import { toTabularText } from './tabularText.ts'

/** The grid's own form of copied cells. */
export const GRID_CLIPBOARD_MIME = 'application/x-orvik-grid+json'
/** Carries it in HTML: on a file address the clipboard keeps no types of our own. */
const PAYLOAD_ATTRIBUTE = 'data-orvik-grid'

export interface GridClipboardPayload {
  version: number
  tableId: string
  fields: readonly string[]
  /** The copied columns, left to right. */
  header?: readonly CopiedField[]
  rows: readonly (readonly CellValue[])[]
}

export interface CopiedField {
  fieldId: string
  name: string
  uidt: string
  options?: readonly GridOption[]
}

/** Copied cells in every form in which other programs, and the grid itself, take them. */
export function buildClipboardPayload(
  tableId: string,
  fields: readonly GridField[],
  records: readonly GridRecord[],
) {
  const texts = records.map(record => fields.map(field => valueToText(record[field.fieldId], field)))
  const payload: GridClipboardPayload = {
    version: 2,
    tableId,
    fields: fields.map(field => field.fieldId),
    header: fields.map(field => ({
      fieldId: field.fieldId,
      name: field.name,
      uidt: field.uidt,
      ...(specOf(field.uidt).input === 'select' && { options: fieldOptions(field) }),
    })),
    rows: records.map(record => fields.map(field => record[field.fieldId] ?? null)),
  }
  const json = JSON.stringify(payload)
  return { text: toTabularText(texts), html: toClipboardHtml(texts, json), json }
}

function toClipboardHtml(rows: readonly (readonly string[])[], json: string): string {
  const table = document.createElement('table')
  table.setAttribute(PAYLOAD_ATTRIBUTE, json)
  for (const cells of rows) {
    const row = table.insertRow()
    for (const cell of cells) {
      const place = row.insertCell()
      place.style.whiteSpace = 'pre-wrap'
      cell.split(/\r\n?|\n/).forEach((line, index) => {
        // Excel would begin another row at a plain line break.
        if (index) place.append(lineBreak())
        place.append(line)
      })
    }
  }
  return table.outerHTML
}

function lineBreak(): HTMLElement {
  const element = document.createElement('br')
  element.setAttribute('style', 'mso-data-placement:same-cell')
  return element
}

/** The grid's own form in clipboard data; null when something else was copied. */
export function readPayload(data: DataTransfer): GridClipboardPayload | null {
  const own = parseOwnClipboard(data.getData(GRID_CLIPBOARD_MIME))
  if (own) return own
  const html = data.getData('text/html')
  if (!html.includes(PAYLOAD_ATTRIBUTE)) return null
  const table = parseHtml(html).querySelector(`table[${PAYLOAD_ATTRIBUTE}]`)
  return parseOwnClipboard(table?.getAttribute(PAYLOAD_ATTRIBUTE) ?? '')
}

const isText = (value: unknown): value is string => typeof value === 'string'

export function parseOwnClipboard(text: string): GridClipboardPayload | null {
  let value: unknown
  try {
    value = text && JSON.parse(text)
  } catch {
    return null
  }
  if (!isRecord(value)) return null
  const { version, tableId, fields, header, rows } = value
  if (!isText(tableId) || !Array.isArray(fields) || !fields.every(isText)) return null
  if (!Array.isArray(rows) || !rows.every(Array.isArray)) return null
  const copied = Array.isArray(header) ? header.flatMap(each => readCopiedField(each) ?? []) : []
  return {
    version: Number(version),
    tableId,
    fields,
    rows,
    ...(copied.length === fields.length && { header: copied }),
  }
}

function readCopiedField(value: unknown): CopiedField | null {
  if (!isRecord(value) || !isText(value.fieldId) || !isText(value.uidt)) return null
  const { fieldId, uidt, name, options } = value
  const isOption = (each: unknown): each is GridOption =>
    isRecord(each) && isText(each.optionId) && isText(each.name)
  return {
    fieldId,
    uidt,
    name: isText(name) ? name : '',
    ...(Array.isArray(options) && { options: options.filter(isOption) }),
  }
}

/** The cells of the first table in HTML, as text; null without any. */
export function parseHtmlTable(html: string): string[][] | null {
  const table = html && parseHtml(html).querySelector('table')
  const rows = table ? textsInColumns([...table.rows]) : []
  return rows.length ? rows : null
}

/** The text of each cell in its column: merged cells leave the places empty that they cover beside and below them. */
function textsInColumns(rows: readonly HTMLTableRowElement[]): string[][] {
  /** For each column, the first row that no cell covers so far. */
  const free: number[] = []
  let width = 0
  const texts = rows.map(({ cells }, row) => {
    const own: string[] = []
    let column = 0
    for (const cell of cells) {
      while (free[column] > row) column++
      // No table can take more, and a few cells may claim to cover thousands of columns.
      if (column >= MAX_FIELDS) break
      own[column] = textOfCell(cell)
      width = Math.max(width, column + 1)
      const end = column + cell.colSpan
      while (column < end) free[column++] = row + (cell.rowSpan || rows.length)
    }
    const covered = free.findLastIndex(end => end > row) + 1
    return Array.from({ length: covered }, (_, index) => own[index] ?? '')
  })
  return texts.map(row => row.slice(0, width)).filter(row => row.length)
}

const parseHtml = (html: string) => new DOMParser().parseFromString(html, 'text/html')

/** Line breaks of the source are blanks; only <br> and new blocks break a line. */
function textOfCell(cell: HTMLElement): string {
  const keepsSpace = cell.style.whiteSpace.startsWith('pre')
  let text = ''
  function read(node: Node) {
    if (node.nodeType === Node.TEXT_NODE) {
      const own = node.textContent ?? ''
      text += keepsSpace ? own : own.replace(/[ \t\r\n]+/g, ' ')
    } else if (node instanceof HTMLElement && !/^(STYLE|SCRIPT)$/.test(node.tagName)) {
      if (node.tagName === 'BR') text += '\n'
      else {
        if (/^(P|DIV|LI)$/.test(node.tagName) && text.trim() && !text.endsWith('\n')) text += '\n'
        node.childNodes.forEach(read)
      }
    }
  }
  cell.childNodes.forEach(read)
  return keepsSpace ? text : text.replace(/ *\n */g, '\n').trim()
}
