import {
  decodedId,
  type MarkdownBlock,
  markdownText,
  type ReadBlock,
} from '../../../editing/content/markdownBlock.ts'
import type { GridTableNodeAttrs } from '../../core/identity/exportNodes.ts'
import { tableNameOf, tableSummary } from '../../core/identity/exportNodes.ts'
import { getRuntime } from '../../core/runtime.ts'

/** The line that begins a database in Markdown. Its first group is the table's id, encoded for an address. */
export const DATABASE_MARKER = /^<!--\s*database:([^\s>]*?)\s*-->$/

export function gridTableMarkdown(attrs: GridTableNodeAttrs): string {
  const marker = `<!-- database:${encodeURIComponent(attrs.tableId)} -->`
  const content = contentOf(attrs.tableId, 'markdown')
  return content
    ? `${marker}\n\n**📊 ${tableNameOf(attrs)}**\n\n${content}`
    : `${marker}\n\n> ${tableSummary(attrs)}`
}

/** Reads a database. What describes it to other programs is left out. */
export function convertDatabaseMarker({ node, following, schema }: MarkdownBlock): ReadBlock | null {
  const { gridTable } = schema.nodes
  const [, id] = (node.type === 'html' && DATABASE_MARKER.exec(node.value.trim())) || []
  if (!id || !gridTable) return null
  const [next, afterNext] = following
  const isTitle = next?.type === 'paragraph' && markdownText(next).startsWith('📊')
  const isSummary = next?.type === 'blockquote' && markdownText(next).includes(' · ')
  const consumed = isTitle ? (afterNext?.type === 'table' ? 2 : 1) : isSummary ? 1 : 0
  return { node: gridTable.create({ tableId: decodedId(id) }), consumed }
}

/** What the table shows on this page; nothing where it isn't shown. */
export function contentOf(tableId: string, format: 'html' | 'markdown'): string {
  if (!tableId) return ''
  try {
    return getRuntime().mountedTableContent?.(tableId)?.contentAs(format) ?? ''
  } catch {
    return ''
  }
}
