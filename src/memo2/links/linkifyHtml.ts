import { memoLinkPatterns } from '../../common/linkPatterns.ts'
import { formatMemoLinkText, LINK_TEXTS, type MemoLinkTextOptions } from './linkText.ts'

/** The HTML with anchors around its web addresses, names with "www.", mail addresses and domains. */
export function linkifyMemoHtml(html: string, options: Partial<MemoLinkTextOptions> = {}): string {
  if (typeof html !== 'string' || html.includes('is-file')) return html
  const { url, www, email, domain } = memoLinkPatterns.html
  const short = (address: string) => formatMemoLinkText(address, options)
  return [
    (text: string) => linkEach(text, url, address => anchor(address, short(address))),
    (text: string) => linkEach(text, www, name => anchor(`http://${name}`, short(name))),
    (text: string) => linkEach(text, email, address => anchor(`mailto:${address}`, address)),
    (text: string) => linkEach(text, domain, name => anchor(`http://${name}`, short(name)), isWholeDomain),
  ].reduce((text, pass) => pass(text), html)
}

/** Marks cards with previews of addresses and the addresses listed in them, then links all the others. */
export function enhanceMemoUrlPreview(html: string): string {
  if (typeof html !== 'string' || !html) return html
  const marked = html.includes('is-urlpreview') ? markPreviews(html) : html
  return linkifyMemoHtml(marked, { ...LINK_TEXTS.default, maxLength: 25 })
}

function markPreviews(html: string): string {
  const item = (address: string, text: string) => {
    const value = address.replaceAll('"', '&quot;')
    return `<li class="url-item-highlight"><a href="${value}" title="${value}" target="_blank" class="url-preview-link">${text}</a></li>`
  }
  return html
    .replace(/<div class="is-urlpreview\b/gi, '$& url-preview-enhanced')
    .replace(/<li>(https?:\/\/[^<]+)<\/li>/gi, (_item, address: string) =>
      item(address, formatMemoLinkText(address, LINK_TEXTS.detailed)),
    )
    .replace(/<li>([a-z\d.-]+\.[a-z]{2,})<\/li>/gi, (_item, name: string) =>
      item(`http://${name}`, formatMemoLinkText(name, LINK_TEXTS.default)),
    )
}

function anchor(address: string, text: string): string {
  return `<a href="${address}" target="_blank">${text}</a>`
}

function linkEach(
  html: string,
  pattern: RegExp,
  link: (match: string) => string,
  isWanted: (html: string, match: string, offset: number) => boolean = () => true,
): string {
  return html.replace(pattern, (match: string, offset: number) => {
    const nextTag = html.indexOf('<', offset + match.length)
    const stays =
      (nextTag >= 0 && html.startsWith('</a>', nextTag)) ||
      isInsideTag(html, offset) ||
      !isWanted(html, match, offset)
    return stays ? match : link(match)
  })
}

/** Whether a domain is no part of an address, and stands in a text rather than in a tag. */
function isWholeDomain(html: string, match: string, offset: number): boolean {
  const end = offset + match.length
  if (/[/?#]/.test(html.charAt(end))) return false
  const nextTag = html.indexOf('<', end)
  if (/["'].*>/s.test(html.slice(end, nextTag < 0 ? undefined : nextTag))) return false
  const before = html.slice(0, offset)
  const slash = before.lastIndexOf('/') + 1
  if (/www\.|@[^@\s]*$/i.test(before.slice(slash))) return false
  return !/https?:\/\/$/i.test(before.slice(Math.max(0, slash - 8), slash))
}

/** An anchor in a tag would break it, whatever attribute holds the address. */
function isInsideTag(html: string, offset: number): boolean {
  return html.lastIndexOf('<', offset) > html.lastIndexOf('>', offset)
}
