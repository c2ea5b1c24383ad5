import { TableView } from '@tiptap/extension-table'
import type { Node } from '@tiptap/pm/model'
import { TableMap } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { addStyles } from '../../ui/styleRoot.ts'
import { columnWidths } from '../integrity/fillColumnWidths.ts'
import { COLUMN_WIDTH } from '../model/createTableNode.ts'
import { followStickyHeader } from './stickyHeader.ts'
import tableStyles from './table.css?inline'

/**
 * A table in a box that scrolls sideways, inside a frame that doesn't: what stands beside the cells goes into the
 * element with the class "table-controls".
 */
export class TableWrapperView extends TableView {
  private readonly resizes: ResizeObserver
  private readonly endStickyHeader: () => void
  private readonly wrapper = this.dom

  constructor(node: Node, cellMinWidth: number, view?: EditorView, attributes?: Record<string, unknown>) {
    super(node, cellMinWidth, view, attributes)
    addStyles(tableStyles, 'blocks')
    const frame = document.createElement('div')
    frame.className = 'richkit-table'
    frame.dataset.contentType = 'table'
    const controls = document.createElement('div')
    controls.className = 'table-controls'
    controls.contentEditable = 'false'
    controls.dataset.exportExclude = ''
    frame.append(this.wrapper, controls)
    this.dom = frame

    this.wrapper.addEventListener('scroll', this.syncShadows, { passive: true })
    this.resizes = new ResizeObserver(this.syncShadows)
    this.resizes.observe(this.wrapper)
    this.resizes.observe(this.table)
    this.endStickyHeader = followStickyHeader(frame, this.wrapper, this.table)
    this.markHeader()
    this.fillColumnWidths()
  }

  /** Hints at the columns that are hidden on either side. */
  private syncShadows = () => {
    const { scrollLeft, scrollWidth, clientWidth } = this.wrapper
    this.dom.classList.toggle('has-more-left', scrollLeft > 1)
    this.dom.classList.toggle('has-more-right', scrollWidth - clientWidth - scrollLeft > 1)
    // Without a box that scrolls, the header row can stick to the top of the page by CSS alone.
    const overhang = Number.parseFloat(getComputedStyle(this.wrapper).paddingInlineEnd) || 0
    this.dom.classList.toggle(
      'is-fitting',
      scrollWidth <= clientWidth && this.table.offsetWidth <= clientWidth - overhang,
    )
  }

  private markHeader() {
    const header = this.node.firstChild?.content.content ?? []
    const canStick = header.every(({ type, attrs }) => type.name === 'tableHeader' && attrs.rowspan === 1)
    this.dom.classList.toggle('has-header-row', canStick)
  }

  /** Shows columns without a width as they will be once the memo is edited. */
  private fillColumnWidths() {
    const { node, colgroup, table } = this
    // Tiptap sets it only when a column in the first row has no width.
    if (!table.style.minWidth) return
    const widths = columnWidths(node, TableMap.get(node))
    let sum = 0
    for (const [at, column] of [...colgroup.children].entries()) {
      const width = widths[at] ?? COLUMN_WIDTH
      ;(column as HTMLElement).style.width = `${width}px`
      sum += width
    }
    table.style.width = `${sum}px`
    table.style.minWidth = ''
  }

  override update(node: Node): boolean {
    if (!super.update(node)) return false
    this.markHeader()
    this.fillColumnWidths()
    return true
  }

  /** Buttons beside the cells handle their own events. */
  stopEvent({ target }: Event): boolean {
    return target instanceof Element && target.closest('.table-controls') !== null
  }

  override ignoreMutation(mutation: Parameters<TableView['ignoreMutation']>[0]): boolean {
    return mutation.type !== 'selection' && !this.contentDOM.contains(mutation.target)
  }

  destroy() {
    this.wrapper.removeEventListener('scroll', this.syncShadows)
    this.resizes.disconnect()
    this.endStickyHeader()
  }
}
