import { Fragment, type Schema, Slice } from '@tiptap/pm/model'
import { isCopiedMarkdown } from '../../../editing/content/copiedMarkdown.ts'
import { isCode } from './isCode.ts'
import { endListsAndQuotes, indentRewrittenItems, normalizeAlphaRomanLists } from './listMarkers.ts'
import { mdastToDocument } from './mdastToDocument.ts'
import { isMarkdown, parseMarkdown } from './parseMarkdown.ts'

/** What to insert for text that is Markdown. Null for any other text. */
export function markdownToSlice(pasted: string, schema: Schema): Slice | null {
  const original = pasted.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n')
  if (!isCopiedMarkdown(original) && isCode(original)) return null
  const text = endListsAndQuotes(indentRewrittenItems(original, normalizeAlphaRomanLists(original)))
  const tree = parseMarkdown(text)
  if (!isMarkdown(text, tree)) return null
  return Slice.maxOpen(Fragment.from(mdastToDocument(tree, text, schema)), false)
}
