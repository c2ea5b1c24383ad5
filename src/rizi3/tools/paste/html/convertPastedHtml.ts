import { fullAddressTarget } from '../../../editing/links/openLink.ts'
import { convertAppleRichHtml } from './convertAppleRichHtml.ts'
import { convertChecklists } from './convertChecklists.ts'
import { convertCode } from './convertCode.ts'
import { convertEmptyLines } from './convertEmptyLines.ts'
import { convertItemStarts } from './convertItemStarts.ts'
import { convertRaisedDigits } from './convertRaisedDigits.ts'
import { convertTexInHtml } from './convertTexInHtml.ts'
import { convertWordLists } from './convertWordLists.ts'
import { normalizePastedColor } from './normalizePastedColor.ts'
import { removeLocalPictures } from './removeLocalPictures.ts'

/** Makes HTML of web pages, notes and office programs say what a memo can hold. What a memo wrote stays as it is. */
export function convertPastedHtml(html: string): string {
  const isSlice = html.includes('data-pm-slice')
  // Other editors mark theirs, too. Only they have raised text.
  if (isSlice && !/<su[bp]\b/.test(html)) return html
  // An inert document: it runs nothing and loads nothing.
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  if (isSlice) {
    convertRaisedDigits(body)
    return body.innerHTML
  }
  convertCode(body)
  convertEmoji(body)
  removeLocalPictures(body)
  clearUnderlinesOfLinks(body)
  unlinkFiles(body)
  convertAppleRichHtml(html, body)
  convertWordLists(body)
  convertChecklists(body)
  convertEmptyLines(body)
  convertItemStarts(body)
  convertLines(body)
  unwrapFrames(body)
  convertTables(body)
  convertRaisedDigits(body)
  convertTexInHtml(body)
  normalizePastedColor(body)
  return body.innerHTML
}

/** An emoji, which mails and chats draw as a picture. Some write its name between colons. */
const EMOJI = /^(?![\d#*]+$)[\p{Extended_Pictographic}\p{Emoji_Component}]+$|^:[\w+-]+:$/u

function convertEmoji(body: HTMLElement) {
  for (const picture of body.querySelectorAll('img'))
    if (EMOJI.test(picture.alt)) picture.replaceWith(picture.alt)
}

/** A memo underlines links itself. As a format of the text, the line would go on below the words written behind them. */
function clearUnderlinesOfLinks(body: HTMLElement) {
  for (const part of body.querySelectorAll<HTMLElement>('a[href] u, a[href] [style], a[href][style]')) {
    part.style.textDecoration = part.style.textDecoration.replace('underline', '')
    if (part.localName === 'u') part.replaceWith(...part.childNodes)
  }
}

/** Without a scheme or "www.", a link leads to a file beside the page that was copied. */
function unlinkFiles(body: HTMLElement) {
  for (const link of body.querySelectorAll('a[href]'))
    if (!link.closest('[data-type]') && !fullAddressTarget(link.getAttribute('href')!))
      link.removeAttribute('href')
}

/**
 * ProseMirror's parser takes these elements for parts of a line, and joins their texts. Chats write empty ones between lines.
 * Of a paragraph that begins with a picture, it would leave an empty line above that.
 */
function convertLines(body: HTMLElement) {
  for (const element of body.querySelectorAll<HTMLElement>('dt, header, main, nav, summary, span, p')) {
    const isSpan = element.localName === 'span'
    if (isSpan && element.style.display !== 'block') continue
    if (element.localName === 'p' && !element.querySelector('img')) continue
    const line = body.ownerDocument.createElement(isSpan && !element.hasChildNodes() ? 'br' : 'div')
    line.append(...element.childNodes)
    element.replaceWith(line)
  }
}

/** Mails stand in tables that only frame them: with one cell in each row, and other tables in or around it. */
function unwrapFrames(body: HTMLElement) {
  const isFilled = (cell: Element) => cell.textContent.trim() !== '' || cell.querySelector('img') !== null
  const cellsOf = (row: HTMLTableRowElement) => [...row.cells].filter(isFilled)
  const frames = [...body.querySelectorAll('table')].filter(
    table =>
      (table.querySelector('table') || table.parentElement!.closest('table')) &&
      [...table.rows].every(row => cellsOf(row).length <= 1),
  )
  for (const frame of frames) {
    const lines = [...frame.rows].flatMap(cellsOf).map(cell => {
      const line = body.ownerDocument.createElement('div')
      line.append(...cell.childNodes)
      return line
    })
    frame.replaceWith(...lines)
  }
}

/**
 * A table has no caption, and its columns get the width of a memo's: those of a spreadsheet, which Tiptap would take, are
 * made for smaller letters. A single cell is a value, which goes into the line.
 */
function convertTables(body: HTMLElement) {
  const [cell, ...others] = body.querySelectorAll('td, th')
  if (cell && !others.length && cell.textContent.trim() === body.textContent.trim())
    cell.closest('table')!.replaceWith(...cell.childNodes)
  for (const columns of body.querySelectorAll('colgroup')) columns.remove()
  for (const caption of body.querySelectorAll('table > caption')) {
    const line = body.ownerDocument.createElement('p')
    line.append(...caption.childNodes)
    caption.parentElement!.before(line)
    caption.remove()
  }
}

/** Whether HTML only wraps text, as what is copied from a chat or a page of plain text does. */
export function isUnformattedHtml(html: string): boolean {
  if (/data-pm-slice|mso-list/.test(html)) return false
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  return [...body.querySelectorAll<HTMLElement>('*')].every(
    ({ localName, style }) =>
      /^(div|span|p|br|meta|font|style)$/.test(localName) &&
      !/bold|[6-9]00/.test(style.fontWeight) &&
      style.fontStyle !== 'italic' &&
      !/underline|line-through/.test(style.textDecorationLine),
  )
}
