/** The style of the text that the app's own writers send. */
export const MAIL_TEXT_STYLE =
  'width: 100%;color: #0F294D; font-family: SF Pro; font-size: 17px; font-style: normal; font-weight: 400; line-height: normal; white-space: pre-line'

export interface ReplyParts {
  /** What the person writes, as text. */
  replyContent?: string | null
  /** Who wrote the answered mail and when, as HTML or as text. */
  replyHeader?: string | null
  /** The answered mail, as HTML. */
  content?: string | null
}

/** The HTML of a reply: its text first, then the header and the answered mail, which stands in it as it came. */
export function composeReplyHtml({ replyContent, replyHeader, content }: ReplyParts): string {
  return [
    replyContent ? replyTextHtml(replyContent) : '',
    replyHeader ? `<div style="${HEADER_STYLE}">${headerHtml(replyHeader)}</div>` : '',
    content ? `${QUOTE_START}${content}</div>` : '',
  ].join('')
}

/** The text of a composed reply, its pieces trimmed and put together without anything between them. */
export function composeReplyText(parts: ReplyParts): string {
  const { body } = parseInertly(composeReplyHtml(parts))
  const walker = document.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  let text = ''
  while (walker.nextNode()) {
    const isRead = !walker.currentNode.parentElement!.closest('style, script, title')
    if (isRead) text += walker.currentNode.nodeValue!.trim()
  }
  return text.trim()
}

/** Typed text as the start of a mail; an empty one is a line to write in. */
function replyTextHtml(text: string): string {
  return `<div style="${MAIL_TEXT_STYLE}">${escapeText(text) || '<br>'}</div>`
}

/** The same to be edited, with breaks: Chromium makes spaces of line feeds where somebody pastes beside them. */
export function editableTextHtml(text: string): string {
  return replyTextHtml(text).replace(/\r?\n/g, '<br>')
}

const HEADER_STYLE = 'width: 100%; margin: 16px 0 12px; padding-top: 12px; border-top: 1px solid #d5dae1'
const QUOTE_START = '<div class="quoted-mail">'

/** The end of a reply's HTML, from where the answered mail begins. That mail may close more elements than it opens. */
export function quoteIn(html: string): string {
  const start = html.indexOf(QUOTE_START)
  return start < 0 ? '' : html.slice(start)
}

/** Apps send headers as markup or as text; in text, addresses in angle brackets look like tags of no known kind. */
function headerHtml(header: string): string {
  const elements = [...parseInertly(header).body.querySelectorAll('*')]
  const isMarkup = elements.some(element => !(element instanceof HTMLUnknownElement))
  return isMarkup ? header : escapeText(header).replaceAll('\n', '<br>')
}

function escapeText(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}

function parseInertly(html: string): Document {
  return new DOMParser().parseFromString(html, 'text/html')
}
