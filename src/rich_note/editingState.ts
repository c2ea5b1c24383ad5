import { callApp } from './nativeApp.ts'

/** The editing commands whose state is told, with their names in the report, in its order. */
const STATES = [
  ['bold', 'bold'],
  ['italic', 'italic'],
  ['subscript', 'subscript'],
  ['superscript', 'superscript'],
  ['strikeThrough', 'strikeThrough'],
  ['underline', 'underline'],
  ['insertOrderedList', 'orderedList'],
  ['insertUnorderedList', 'unorderedList'],
  ['justifyCenter', 'justifyCenter'],
  ['justifyFull', 'justifyFull'],
  ['justifyLeft', 'justifyLeft'],
  ['justifyRight', 'justifyRight'],
  ['insertHorizontalRule', 'horizontalRule'],
]

export interface EditingState {
  /** The element that was tapped, or that holds the caret. */
  element: Element | null
  /** What holds there: formats, the kind of block, and "pieces" inside a card. */
  items: string[]
}

/** Tells the app which formats hold at the caret, for a tap or for a key that moved it. */
export function reportEditingState(event: MouseEvent | KeyboardEvent): EditingState {
  const items = STATES.filter(([command]) => document.queryCommandState(command)).map(([, name]) => name)
  const block = document.queryCommandValue('formatBlock')
  if (block) items.push(block)
  const point = event instanceof MouseEvent ? { x: event.clientX, y: event.clientY } : caretPoint()
  const element = event instanceof MouseEvent ? document.elementFromPoint(point.x, point.y) : elementAtCaret()
  callApp('onClickClientY', point.y)
  if (element && isInPiece(element)) items.push('pieces')
  callApp('onSelectedText', String(getSelection() ?? ''))
  location.href = `re-state://${encodeURI(items.join(','))}`
  return { element, items }
}

/** Cards carry the word "tag" in a class; the walk to them ends at the note itself. */
function isInPiece(start: Element): boolean {
  let element = start
  for (let parent = start.parentElement; parent && parent !== document.body; parent = parent.parentElement) {
    if (classOf(parent).includes('rich-wapper')) return false
    if (classOf(element).includes('tag') || classOf(parent).includes('tag')) return true
    element = parent
  }
  return false
}

function classOf(element: Element): string {
  return element.getAttribute('class') ?? ''
}

function elementAtCaret(): Element | null {
  const node = getSelection()?.focusNode ?? null
  return node instanceof Element ? node : (node?.parentElement ?? null)
}

function caretPoint(): { x: number; y: number } {
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
  return range?.getClientRects()[0] ?? elementAtCaret()?.getBoundingClientRect() ?? { x: 0, y: 0 }
}
