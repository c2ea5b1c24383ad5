import Delta from 'quill-delta'
import { findMemoLinkCandidates } from '../links/findLinks.ts'
import { enhanceMemoUrlPreview } from '../links/linkifyHtml.ts'

/** The change that puts a memo of the older HTML form at the index, as one embed with a line break behind it. */
export function memo1HtmlConverterDelta(html: string, index = 0): Delta {
  return new Delta()
    .retain(index)
    .insert({ 'memo-blot': { innerHTML: withLinks(html) } })
    .insert('\n')
}

function withLinks(html: string): string {
  if (html.includes('<a ') || !findMemoLinkCandidates(html).length) return html
  const linked = enhanceMemoUrlPreview(html)
  console.log('memo1HtmlConverterDelta 链接转换:', linked)
  return linked
}
