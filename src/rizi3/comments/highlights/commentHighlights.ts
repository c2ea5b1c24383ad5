import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { Decoration, type DecorationAttrs, DecorationSet, type EditorView } from '@tiptap/pm/view'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import type { ResolvedRange } from '../../collab/anchors/commentAnchor.ts'
import { decorateByBlock } from '../../editing/view/decorateByBlock.ts'
import { comesFromSharedDocument } from '../../editing/yjs/repairDocument.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { mapThroughDifference } from '../anchoring/mapThroughDifference.ts'
import styles from './commentHighlights.css?inline'

addStyles(styles, 'blocks')

/** A stretch of commented content. */
export interface CommentHighlight extends ResolvedRange {
  /** The thread's id, or that of the comment being written. */
  commentId: string
}

interface HighlightState {
  highlights: readonly CommentHighlight[]
  /** The thread that is open. */
  openId: string | null
  decorations: DecorationSet
}

const highlightKey = new PluginKey<HighlightState>('commentHighlights')

/** Underlines commented content. */
export const CommentHighlights = Extension.create<{ selectThread(id: string | null): void }>({
  name: 'commentHighlights',

  addOptions: () => ({ selectThread: () => {} }),

  addProseMirrorPlugins() {
    const { selectThread } = this.options
    return [
      new Plugin<HighlightState>({
        key: highlightKey,
        state: {
          init: () => ({ highlights: [], openId: null, decorations: DecorationSet.empty }),
          apply(transaction, state) {
            const change: Partial<HighlightState> | undefined = transaction.getMeta(highlightKey)
            if (!change && !(transaction.docChanged && state.highlights.length)) return state
            const next = { ...state, ...change }
            if (!change?.highlights && transaction.docChanged) next.highlights = follow(next, transaction)
            return { ...next, decorations: decorate(transaction.doc, next) }
          },
        },
        props: {
          decorations: state => highlightKey.getState(state)?.decorations,
          handleClick(view, position) {
            selectThread(commentAt(view.state, position))
            return false
          },
          // The open thread may cover the text.
          handleKeyDown({ state }, { key }) {
            const isOpen = key === 'Escape' && highlightKey.getState(state)!.openId !== null
            if (isOpen) selectThread(null)
            return isOpen
          },
        },
      }),
    ]
  },
})

/** Where the highlights are after a change. `showHighlights` is told of their places right after, mostly of the same ones. */
function follow({ highlights }: HighlightState, transaction: Transaction): CommentHighlight[] {
  const map = comesFromSharedDocument(transaction)
    ? mapThroughDifference(transaction.before, transaction.doc)
    : (position: number, side: 1 | -1) => transaction.mapping.map(position, side)
  return highlights
    .map(highlight => ({ ...highlight, from: map(highlight.from, 1), to: map(highlight.to, -1) }))
    .filter(({ from, to }) => from < to)
}

/** Shows these stretches of commented content, in document order. */
export function showHighlights(view: EditorView, highlights: readonly CommentHighlight[]) {
  const state = highlightKey.getState(view.state)
  if (!state || isEqualJson(state.highlights, highlights)) return
  view.dispatch(view.state.tr.setMeta(highlightKey, { highlights }))
}

/** Fills the highlight of a thread, and of no other. */
export function openHighlight(view: EditorView, openId: string | null) {
  const state = highlightKey.getState(view.state)
  if (state && state.openId !== openId) view.dispatch(view.state.tr.setMeta(highlightKey, { openId }))
}

/** The comment on the content at a position; of several, the shortest one. */
function commentAt(state: EditorState, position: number): string | null {
  const { highlights } = highlightKey.getState(state)!
  const [shortest] = highlights
    .filter(({ from, to }) => from <= position && position <= to)
    .sort((one, other) => one.to - one.from - (other.to - other.from))
  return shortest?.commentId ?? null
}

const known = new WeakMap<Node, { key: string; decorations: DecorationSet }>()

function decorate(doc: Node, { highlights, openId }: HighlightState): DecorationSet {
  if (!highlights.length) return DecorationSet.empty
  const byBlock = new Map<number, CommentHighlight[]>()
  const onBlocks: Decoration[] = []
  let next = 0
  let running: CommentHighlight[] = []
  doc.forEach((block, position) => {
    const end = position + block.nodeSize
    while (next < highlights.length && highlights[next].from < end) running.push(highlights[next++])
    if (!running.length) return
    if (block.isAtom)
      onBlocks.push(...running.map(each => Decoration.node(position, end, looksOf(each, openId))))
    else byBlock.set(position, running)
    running = running.filter(({ to }) => to > end)
  })

  return decorateByBlock(onBlocks, (block, position) => {
    const highlights = byBlock.get(position)
    if (!highlights) return DecorationSet.empty
    const inside = highlights.map(({ commentId, from, to }) => ({
      commentId,
      from: Math.max(0, from - position - 1),
      to: Math.min(block.content.size, to - position - 1),
    }))
    // The same set for the same block: the view then doesn't draw it again.
    const key = JSON.stringify([inside, highlights.some(({ commentId }) => commentId === openId) && openId])
    const before = known.get(block)
    if (before?.key === key) return before.decorations
    const decorations = DecorationSet.create(
      block,
      inside.flatMap(each => decorateInside(block, each, looksOf(each, openId))),
    )
    known.set(block, { key, decorations })
    return decorations
  })
}

/** Inline decorations leave out cards. */
function decorateInside(block: Node, { from, to }: ResolvedRange, looks: DecorationAttrs): Decoration[] {
  const decorations = [Decoration.inline(from, to, looks)]
  block.nodesBetween(from, to, (node, position) => {
    if (node.isBlock && node.isAtom)
      decorations.push(Decoration.node(position, position + node.nodeSize, looks))
  })
  return decorations
}

function looksOf({ commentId }: { commentId: string }, openId: string | null) {
  return {
    class: `memo-comment${commentId === openId ? ' memo-comment-open' : ''}`,
    'data-comment-id': commentId,
  }
}
