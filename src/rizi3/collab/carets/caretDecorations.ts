import type { Node } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import type { Awareness } from 'y-protocols/awareness'
import { resolveRelativePosition } from '../../editing/yjs/relativePositions.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { readRelativePosition } from '../anchors/commentAnchor.ts'
import { type CaretUser, caretColor, renderCaret, renderSelection, tint } from './caretRenderers.ts'
import {
  cellsOfRemoteCellSelection,
  cellsOfRemoteLineSelection,
  isTableCellSelection,
  isTableLineSelection,
} from './tableSelections.ts'

/** What a person tells the others of where they are. */
export interface CaretState {
  user?: CaretUser
  cursor?: { anchor: unknown; head: unknown } | null
  tableCellSelection?: unknown
  tableLineSelection?: unknown
}

/** Shows where everybody else is: carets with names, and what they have selected in text and in tables. */
export function createCaretDecorations(state: EditorState, awareness: Awareness): DecorationSet {
  const sync = ySyncPluginKey.getState(state)
  const isShown = sync?.binding && !sync.snapshot && !sync.prevSnapshot && sync.type.length > 0
  if (!isShown || useEditorStore.getState().compatBlocked) return DecorationSet.empty
  const decorations: Decoration[] = []
  for (const [client, caret] of awareness.getStates() as Map<number, CaretState>) {
    if (client === sync.doc.clientID || !caret) continue
    const person = { client, user: readUser(caret.user) }
    const selected = tableDecorations(state.doc, person, caret)
    decorations.push(...(selected ?? textDecorations(state, person, caret.cursor)))
  }
  return DecorationSet.create(state.doc, decorations)
}

interface Person {
  client: number
  user: CaretUser
}

/** Those that were told of: carets are drawn anew with every letter. */
const strangeColors = new Set<string>()

/** All of this comes from other people's pages. */
function readUser(user: CaretState['user']): CaretUser {
  const name = typeof user?.name === 'string' ? user.name : ''
  const color = typeof user?.color === 'string' ? user.color : null
  if (color && !/^#[\da-f]{6}$/i.test(color) && !strangeColors.has(color)) {
    strangeColors.add(color)
    console.warn('A user uses an unsupported color format', user)
  }
  return { name, color }
}

/** Null when nothing of a table is selected. */
function tableDecorations(doc: Node, { client, user }: Person, caret: CaretState): Decoration[] | null {
  const { tableCellSelection: cells, tableLineSelection: lines } = caret
  const isOfLines = isTableLineSelection(lines)
  if (!isOfLines && !isTableCellSelection(cells)) return null
  const selected = isOfLines
    ? cellsOfRemoteLineSelection(doc, lines)
    : cellsOfRemoteCellSelection(doc, cells as never)
  const color = caretColor(user)
  const attributes = {
    class: `collaboration-carets__table-${isOfLines ? 'line' : 'cell'}-selection`,
    style: `--table-remote-selection-color: ${tint(color, 0x70)}`,
  }
  const decorations = selected.map(({ pos, size }) => Decoration.node(pos, pos + size, attributes))
  if (selected.length && user.name) {
    const label = () => {
      const element = renderCaret(user, client, { labelOnly: true })
      element.classList.add('collaboration-carets__table-selection-label')
      return element
    }
    const key = `table-selection-label-${client}:${user.name}:${color}`
    decorations.push(widget(doc, selected[0].pos + 1, label, { side: -1, key }))
  }
  return decorations
}

/** The browser lays out every tinted line anew: for whoever reads a long memo, a colleague's Ctrl+A would take seconds. */
const MOST_TINTED = 20_000

function textDecorations(
  state: EditorState,
  { client, user }: Person,
  cursor: CaretState['cursor'],
): Decoration[] {
  const [anchor, head] = [cursor?.anchor, cursor?.head].map(place => findCaret(state, place))
  if (anchor === null || head === null) return []
  const from = Math.min(anchor, head)
  const to = Math.max(anchor, head)
  const isBeforeMeeting = state.doc.nodeAt(anchor)?.type.name === 'aiMeetingNote'
  const caret = (withLabel: boolean) => () => {
    const element = renderCaret(user, client, { withLabel })
    if (isBeforeMeeting) requestAnimationFrame(() => standAtLineAbove(element))
    return element
  }
  const key = `${client}:${user.name}`
  if (from === to) return [widget(state.doc, head, caret(true), { side: 10, key })]

  const label = () => renderCaret(user, client, { labelOnly: true })
  const decorations = [
    // By the same key, the element from before would stay, with its name.
    widget(state.doc, head, caret(false), { side: 10, key: `nameless-${key}` }),
    // Letters go before it: an input method writes some of them twice behind what can't be edited.
    widget(state.doc, from, label, { side: 10, marks: [], key: `label-${key}` }),
  ]
  if (to - from > MOST_TINTED) return decorations
  decorations.push(
    Decoration.inline(from, to, renderSelection(user), { inclusiveStart: false, inclusiveEnd: true }),
  )
  state.doc.nodesBetween(from, to, (node, position) => {
    const end = position + node.nodeSize
    if (!node.isAtom || node.isText || position < from || end > to) return
    const attributes = {
      class: 'collaboration-carets__node-selection',
      style: `--collab-color: ${caretColor(user)}`,
    }
    decorations.push(Decoration.node(position, end, attributes, { key: `node-${client}-${position}` }))
  })
  return decorations
}

/** Above a meeting card there is no line for a caret: it stands at the end of the block before. */
function standAtLineAbove(caret: HTMLElement) {
  const [parent, before] = [caret.parentElement, caret.previousElementSibling]
  if (!parent || !before) return
  const [outer, { top, right }] = [parent.getBoundingClientRect(), before.getBoundingClientRect()]
  Object.assign(caret.style, {
    position: 'absolute',
    top: `${top - outer.top}px`,
    left: `${right - outer.left}px`,
  })
}

type WidgetSpec = { side: number; marks?: []; key: string }

function widget(doc: Node, position: number, draw: () => HTMLElement, spec: WidgetSpec) {
  const isBetweenBlocks = !doc.resolve(position).parent.inlineContent
  const drawHere = () => {
    const element = draw()
    element.classList.toggle('collaboration-carets__caret--between-blocks', isBetweenBlocks)
    return element
  }
  return Decoration.widget(position, drawHere, spec)
}

function findCaret(state: EditorState, place: unknown): number | null {
  const relative = readRelativePosition(place)
  const position = relative && resolveRelativePosition(state, relative)
  return position === null ? null : Math.min(position, Math.max(state.doc.content.size - 1, 0))
}
