import { Link, NotebookText } from 'lucide-react'
import {
  decodedId,
  type MarkdownBlock,
  markdownText,
  type ReadBlock,
} from '../../editing/content/markdownBlock.ts'
import { inBrackets } from '../../editing/content/markdownLink.ts'
import { openMemo } from '../../editing/links/openMemo.ts'
import { isCrossOrgDocument } from '../../shell/config/modes.ts'
import { translate } from '../../shell/i18n.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { dataAttributes } from '../cards/dataAttributes.ts'
import { memoLinkTailSelection } from './memoLinkTailSelection.ts'
import { drawContent, insertCard, objectCard } from './objectCard.ts'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    memoLinkBlot: { insertMemoLink(attributes?: unknown): ReturnType }
  }
}

/** A link to another memo as a card. */
export const MemoLinkBlot = objectCard({
  name: 'memoLinkBlot',
  className: 'memo-link-blot-wrap',
  attributes: dataAttributes({
    memoId: ['data-memo-id', ''],
    title: ['data-title', ''],
    summary: ['data-summary', ''],
  }),
  htmlText: ({ title, memoId }) => title || memoId,
  markdown: ({ title, memoId }) => `[${inBrackets(title || memoId)}](memo://${encodeURIComponent(memoId)})`,
  open: ({ memoId }) => openMemo(memoId),
  Icon: NotebookText,
  label: () => translate('common.memo.label'),
  title: ({ title, memoId }) => [title || memoId, iconElement(Link, 14)],
  body: ({ summary }) => drawContent({ content: summary }),
  commands: () => ({ insertMemoLink: insertCard('memoLinkBlot', () => !isCrossOrgDocument()) }),
}).extend({
  addProseMirrorPlugins: () => [memoLinkTailSelection()],
})

/** Reads the card of another memo: a line with a link alone, whose address only the memo knows. */
export function readMemoLink({ node, schema }: MarkdownBlock): ReadBlock | null {
  const { memoLinkBlot } = schema.nodes
  const [link, ...others] = node.type === 'paragraph' ? node.children : []
  const [, id] = (link?.type === 'link' && /^memo:\/\/([^/?#]+)$/.exec(link.url)) || []
  if (!id || others.length || !memoLinkBlot) return null
  return { node: memoLinkBlot.create({ memoId: decodedId(id), title: markdownText(link) }) }
}
