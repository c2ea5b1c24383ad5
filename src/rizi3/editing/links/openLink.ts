import { Platform } from '../../shell/platform.ts'

/** What the native app opens each kind of address with. Its own addresses need no name. */
const KINDS: Readonly<Record<string, string>> = {
  'http:': 'web',
  'https:': 'web',
  'mailto:': 'mail',
  'tel:': 'contact',
}

/** The one place that opens addresses. Those that could run something in the page are no addresses to it. */
export function openLink(address: string): void {
  const url = linkTarget(address)
  if (!url) return
  const kind = KINDS[new URL(url).protocol] ?? ''
  if (Platform.isApp()) window.vesk.navigateTo({ schemeUrl: url, host: kind })
  else window.open(url, kind === 'web' ? '_blank' : '_self', 'noopener,noreferrer')
}

/** Where an address leads: to the web, a mail, a call or into the app. Null for anything else. */
export function linkTarget(address: unknown): string | null {
  if (typeof address !== 'string') return null
  const text = address.trim()
  const target = fullAddressTarget(text)
  if (target) return target
  // Written without "https://", perhaps with a port, which looks like a scheme.
  const isHost = /^(([\p{L}\p{N}-]+\.)+\p{L}{2,}|localhost)(:\d+)?([/?#]|$)/u.test(text)
  return (isHost && parseUrl(`https://${text}`)?.href) || null
}

/**
 * Where an address in a text of others leads. Without a scheme or "www.", it is the path of a file beside that text:
 * "guide.md" names no site.
 */
export function fullAddressTarget(address: string): string | null {
  const text = address.trim()
  const url = parseUrl(/^www\./i.test(text) ? `https://${text}` : text)
  if (url && (url.protocol in KINDS || /^orvik[\w+.-]*:$/.test(url.protocol))) return url.href
  return /^[^\s@/:]+@[^\s@/:]+\.[^\s@/:]+$/.test(text) ? `mailto:${text}` : null
}

function parseUrl(text: string): URL | null {
  try {
    return new URL(text)
  } catch {
    return null
  }
}

/** Whether a person may give this as the address of a link. */
export function isValidLinkUrl(text: string): boolean {
  return linkTarget(text) !== null
}
