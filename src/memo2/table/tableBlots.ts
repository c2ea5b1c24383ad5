import { type Blot, type ParentBlot, Scope } from 'parchment'
import Block from 'quill/blots/block.js'
import Container from 'quill/blots/container.js'
import { parsedJson } from '../conversion/attributeText.ts'
import { text } from '../texts.ts'
import type { CellPlace } from './tableLines.ts'

type Context = Parameters<Block['optimize']>[0]

/** A line in a cell of a table. Which row and cell it belongs to is its format: equal neighbours form a cell. */
class TableCellLine extends Block {
  static override blotName = 'table-cell-line'
  static override tagName = 'P'
  static override className = 'table-cell-line'

  static override create(place: CellPlace): HTMLElement {
    const node = super.create() as HTMLElement
    node.dataset.place = JSON.stringify(place)
    return node
  }

  static override formats(node: HTMLElement): CellPlace | undefined {
    return parsedJson(node.dataset.place ?? '') as CellPlace | undefined
  }

  override format(name: string, value: unknown): void {
    if (name === TableCellLine.blotName && value) {
      ;(this.domNode as HTMLElement).dataset.place = JSON.stringify(value)
    } else if (name === TableCellLine.blotName || !this.scroll.query(name, Scope.BLOCK_BLOT)) {
      super.format(name, value)
    }
    // Headings and lists would tear the line out of its table.
  }
}

/** The place of a line, or of the first line in a cell or row. */
function placeOf(blot: Blot | null): CellPlace | undefined {
  if (blot instanceof TableCellLine) return TableCellLine.formats(blot.domNode as HTMLElement)
  return blot && 'children' in blot ? placeOf((blot as ParentBlot).children.head) : undefined
}

/** Keeps neighbours together while they share a place, and parts them when they don't. */
abstract class TablePart extends Container {
  abstract sharesPlace(one: Blot, next: Blot): boolean

  override checkMerge(): boolean {
    return (
      super.checkMerge() && this.sharesPlace(this.children.tail!, (this.next as ParentBlot).children.head!)
    )
  }

  override optimize(context: Context): void {
    this.children.forEach(child => {
      if (!child.next || this.sharesPlace(child, child.next)) return
      this.splitAfter(child)?.optimize(context)
    })
    super.optimize(context)
  }
}

class TableCell extends TablePart {
  static override blotName = 'table-cell'
  static override tagName = 'TD'

  override sharesPlace(one: Blot, next: Blot): boolean {
    const [a, b] = [placeOf(one), placeOf(next)]
    return a?.cell === b?.cell && a?.row === b?.row
  }

  override optimize(context: Context): void {
    super.optimize(context)
    const cell = this.domNode as HTMLTableCellElement
    const { rowspan = 1, colspan = 1 } = placeOf(this) ?? {}
    if (cell.rowSpan !== Number(rowspan)) cell.rowSpan = Number(rowspan)
    if (cell.colSpan !== Number(colspan)) cell.colSpan = Number(colspan)
  }
}

class TableRow extends TablePart {
  static override blotName = 'table-row'
  static override tagName = 'TR'

  constructor(...options: ConstructorParameters<typeof Container>) {
    super(...options)
    const grip = document.createElement('td')
    grip.setAttribute('role', 'button')
    grip.ariaLabel = text('selectRow')
    this.attachUI(grip)
  }

  override sharesPlace(one: Blot, next: Blot): boolean {
    return placeOf(one)?.row === placeOf(next)?.row
  }
}

/** A column of a table. It comes before all cells, as a line without text that holds the column's width. */
class TableColumn extends Block {
  static override blotName = 'table-col'
  static override tagName = 'TH'
  static override className = 'table-col'

  static override create(value: { width?: number | string }): HTMLElement {
    const node = super.create() as HTMLElement
    node.dataset.column = JSON.stringify(value ?? {})
    node.style.minWidth = `${Number(value?.width) || 80}px`
    node.contentEditable = 'false'
    node.ariaLabel = text('selectColumn')
    return node
  }

  static override formats(node: HTMLElement): unknown {
    return parsedJson(node.dataset.column ?? '{}')
  }

  /** Headings and lists would take the column from its table. */
  override format(name: string, value: unknown): void {
    if (name === TableColumn.blotName || !this.scroll.query(name, Scope.BLOCK_BLOT)) super.format(name, value)
  }

  override optimize(context: Context): void {
    super.optimize(context)
    // Two people at one place can bring words here. They must not hide.
    this.domNode.classList.toggle('with-text', this.length() > 1)
  }
}

class TableColumns extends Container {
  static override blotName = 'table-columns'
  static override tagName = 'TR'
  static override className = 'table-columns'

  constructor(...options: ConstructorParameters<typeof Container>) {
    super(...options)
    this.attachUI(document.createElement('td'))
  }
}

/** A table reaches from its columns to the next table's. */
class Table extends TablePart {
  static override blotName = 'table-container'
  static override tagName = 'TABLE'

  override sharesPlace(one: Blot, next: Blot): boolean {
    return one instanceof TableColumns || !(next instanceof TableColumns)
  }
}

Table.allowedChildren = [TableColumns, TableRow]
TableColumns.allowedChildren = [TableColumn]
TableRow.allowedChildren = [TableCell]
TableCell.allowedChildren = [TableCellLine]
TableColumns.requiredContainer = Table
TableRow.requiredContainer = Table
TableCell.requiredContainer = TableRow
TableColumn.requiredContainer = TableColumns
TableCellLine.requiredContainer = TableCell

export const TABLE_BLOTS = [TableCellLine, TableCell, TableRow, TableColumn, TableColumns, Table]
