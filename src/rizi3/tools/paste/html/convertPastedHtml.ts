import { fullAddressTarget } from '../../../editing/links/openLink.ts'
import { convertAppleRichHtml } from './convertAppleRichHtml.ts'
import { convertChecklists } from './convertChecklists.ts'
import { convertEmptyLines } from './convertEmptyLines.ts'
import { convertRaisedDigits } from './convertRaisedDigits.ts'
import { convertTexInHtml } from './convertTexInHtml.ts'
import { convertWordLists } from './convertWordLists.ts'
import { normalizePastedColor } from './normalizePastedColor.ts'
import { removeLocalPictures } from './removeLocalPictures.ts'

/** Makes HTML of web pages, notes and office programs say what a memo can hold. What a memo wrote stays as it is. */
export function convertPastedHtml(html: string): string {
  if (html.includes('data-pm-slice')) return html
  // An inert document: it runs nothing and loads nothing.
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  removeLocalPictures(body)
  unlinkFiles(body)
  convertAppleRichHtml(html, body)
  convertWordLists(body)
  convertChecklists(body)
  convertEmptyLines(body)
  convertLines(body)
  convertRaisedDigits(body)
  convertTexInHtml(body)
  normalizePastedColor(body)
  return body.innerHTML
}

/** Without a scheme or "www.", a link leads to a file beside the page that was copied. */
function unlinkFiles(body: HTMLElement) {
  for (const link of body.querySelectorAll('a[href]'))
    if (!link.closest('[data-type]') && !fullAddressTarget(link.getAttribute('href')!))
      link.removeAttribute('href')
}

/** ProseMirror's parser takes these elements for parts of a line, and joins their texts. */
function convertLines(body: HTMLElement) {
  for (const element of body.querySelectorAll('dt, header, main, nav, summary')) {
    const line = body.ownerDocument.createElement('div')
    line.append(...element.childNodes)
    element.replaceWith(line)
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
