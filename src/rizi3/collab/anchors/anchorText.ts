import type { Node } from '@tiptap/pm/model'
import { leafText } from '../../editing/content/leafText.ts'
import { translate } from '../../shell/i18n.ts'
import { resolveAnchorRanges } from './anchorParts.ts'
import type { CommentAnchor, ResolvedRange, SharedEditor } from './commentAnchor.ts'

/** What a comment quotes of the ranges it belongs to. */
export function getAnchorText(
  doc: Node,
  ranges: readonly ResolvedRange[],
  separator = ' ',
  anchor?: CommentAnchor,
): string {
  if (anchor && isOneCodeBlock(doc, ranges, anchor)) return `[${translate('editor.code.block.label')}]`
  return [...ranges]
    .sort((one, other) => one.from - other.from)
    .map(({ from, to }) => getRangeQuoteText(doc, from, to, separator))
    .filter(Boolean)
    .join(separator)
}

function isOneCodeBlock(
  doc: Node,
  ranges: readonly ResolvedRange[],
  { entry, parts }: CommentAnchor,
): boolean {
  const isWhole = entry === 'module' || (parts?.length === 1 && parts[0].card?.type === 'codeBlock')
  if (!isWhole || ranges.length !== 1) return false
  const [{ from, to }] = ranges
  const node = doc.nodeAt(from)
  return node?.type.name === 'codeBlock' && from + node.nodeSize === to
}

/** What a comment quotes of its anchor now. */
export function getAnchorQuote(editor: SharedEditor, anchor: CommentAnchor): string {
  return getAnchorText(editor.state.doc, resolveAnchorRanges(editor, anchor), ' ', anchor)
}

export function getRangeQuoteText(doc: Node, from: number, to: number, separator = ' '): string {
  return from < to ? doc.textBetween(from, to, separator, leafText) : ''
}

/** Leaves that people wrote as part of a sentence. All others only have a label that stands for them. */
const WRITTEN_LEAVES = ['hardBreak', 'mention', 'date']

/** A range as people read it, and with nothing but its words: without the labels of pictures, cards and formulas. */
export function getRangeTexts(doc: Node, from: number, to: number, separator = ' ') {
  if (from >= to) return { text: '', plainText: '' }
  const writtenText = (leaf: Node) => (WRITTEN_LEAVES.includes(leaf.type.name) ? leafText(leaf) : '')
  return {
    text: doc.textBetween(from, to, separator, leafText),
    plainText: doc.textBetween(from, to, separator, writtenText),
  }
}
