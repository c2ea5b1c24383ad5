import type { Editor, NodeViewRendererProps } from '@tiptap/core'
import type { NodeView } from '@tiptap/pm/view'
import { Plus } from 'lucide-react'
import { followEditable } from '../../editing/focus/followEditable.ts'
import { resolveTapCaretPosition } from '../../editing/selection/resolveTapCaretPosition.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { translate } from '../../shell/i18n.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { part } from '../../ui/part.ts'
import { columnsIn, MAX_COLUMN_COUNT, setWidths, sharesOf } from './columnSteps.ts'

/** The least share that a resized column keeps, in per cent. */
const MIN_SHARE = 10

/** Draws the divider behind a column: it changes the widths beside it, and adds a column there. */
export function drawColumnTool({ editor, getPos }: NodeViewRendererProps): NodeView {
  const label = translate('memo.columns.add')
  const add = part('button', 'column-tool-add', [iconElement(Plus, 14)], {
    type: 'button',
    title: label,
    'aria-label': label,
  })
  const dom = part('div', 'column-tool', [add], { contenteditable: 'false', 'data-export-exclude': '' })

  /** The container around this divider, and which column stands before it. */
  function place() {
    const position = getPos()
    if (position === undefined) return null
    const $tool = editor.state.doc.resolve(position)
    const columns = columnsIn($tool.parent, $tool.before())
    return { columns, index: columns.findLastIndex(column => column.position < position) }
  }

  function follow() {
    if (editor.isEditable) dom.dataset.columnTool = 'true'
    else delete dom.dataset.columnTool
    add.toggleAttribute('disabled', !editor.isEditable)
  }
  dom.addEventListener('pointerenter', () => {
    add.hidden = !editor.isEditable || (place()?.columns.length ?? 0) >= MAX_COLUMN_COUNT
  })
  add.addEventListener('pointerdown', event => event.stopPropagation())
  add.addEventListener('mousedown', event => event.preventDefault())
  add.addEventListener('click', () => {
    const { columns, index } = place() ?? { columns: [], index: -1 }
    if (columns[index] && editor.commands.addColumn(columns[index].position))
      editor.commands.focus(null, { scrollIntoView: false })
  })
  dom.addEventListener('pointerdown', event => {
    const found = place()
    if (event.button === 0 && editor.isEditable && found) resize(event, dom, editor, found)
  })
  follow()
  const endFollowing = followEditable(editor, follow)
  return {
    dom,
    ignoreMutation: () => true,
    stopEvent: event => !event.type.startsWith('drag') && event.type !== 'drop',
    destroy: endFollowing,
  }
}

interface Place {
  columns: ReturnType<typeof columnsIn>
  index: number
}

function resize(event: PointerEvent, handle: HTMLElement, editor: Editor, { columns, index }: Place) {
  const elements = columns.map(({ position }) => editor.view.nodeDOM(position) as HTMLElement | null)
  const total = elements.reduce((sum, element) => sum + (element?.offsetWidth ?? 0), 0)
  event.preventDefault()
  if (!columns[index + 1] || !total || elements.includes(null)) return writeBeside(handle, editor, event)
  const ids = columns.map(({ node }) => node.attrs.id)
  const start = sharesOf(columns)
  const pair = start[index] + start[index + 1]
  const least = Math.min(MIN_SHARE, pair / 2)
  let shares: number[] | undefined
  const ends = new AbortController()
  const listen = (name: string, listener: (event: PointerEvent) => void) =>
    handle.addEventListener(name, listener as EventListener, { signal: ends.signal })

  handle.setPointerCapture(event.pointerId)
  handle.classList.add('is-dragging')
  listen('pointermove', ({ clientX }) => {
    const delta = ((clientX - event.clientX) / total) * 100
    const left = Math.min(Math.max(start[index] + delta, least), pair - least)
    shares = start.map((share, at) => (at === index ? left : at === index + 1 ? pair - left : share))
    for (const [at, element] of elements.entries()) preview(element!, shares[at])
  })
  listen('pointerup', () => finish(true))
  listen('pointercancel', () => finish(false))
  listen('lostpointercapture', () => finish(false))

  function finish(isDone: boolean) {
    ends.abort()
    handle.classList.remove('is-dragging')
    if (isDone && !shares) writeBeside(handle, editor, event)
    // A colleague may have moved or added columns meanwhile.
    const now = columnsNow(editor, ids)
    const isSame = isDone && shares && now.length === ids.length && editor.isEditable
    for (const [at, element] of elements.entries()) preview(element!, columns[at].node.attrs.width, true)
    if (!isSame) return
    const transaction = editor.state.tr
    setWidths(transaction, now, ({ node: { attrs } }) => {
      const at = ids.indexOf(attrs.id)
      // A colleague may have moved another divider.
      const isBeside = at === index || at === index + 1
      return isBeside ? shares![at] : (attrs.width ?? shares![at])
    })
    asOneUndoStep(editor, () => editor.view.dispatch(transaction))
  }
}

/** Puts the caret into the line behind a divider, at the height of the pointer; behind the last column, into its own line. */
function writeBeside(divider: HTMLElement, editor: Editor, { clientY }: PointerEvent) {
  const { left, right } = divider.getBoundingClientRect()
  const place = resolveTapCaretPosition(editor, clientY, divider.nextElementSibling ? right + 1 : left - 1)
  if (place !== null) editor.chain().setTextSelection(place).focus(null, { scrollIntoView: false }).run()
}

function columnsNow(editor: Editor, ids: readonly string[]): Place['columns'] {
  const found: Place['columns'] = []
  editor.state.doc.descendants((node, position) => {
    if (node.type.name === 'column' && ids.includes(node.attrs.id)) found.push({ node, position })
    return !node.isTextblock
  })
  return found
}

/** Shows a width without writing it. The view of a column overlooks changes of its own attributes. */
function preview(element: HTMLElement, share: number | null, isOver = false) {
  element.style.flex = share === null ? '' : `${share} 1 0%`
  if (isOver) delete element.dataset.colPct
  else element.dataset.colPct = `${Math.round(share!)}%`
}
