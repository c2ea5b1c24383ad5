import { find } from 'linkifyjs'

export interface LinkSpan {
  /** Offsets into the text. */
  start: number
  end: number
  href: string
}

const KEPT_TEXTS = 256
/** East Asian punctuation ends a link. */
const RUNS = /[^\u3000-\u303f\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65]+/g
const IS_LINK = /^(https?:\/\/|mailto:)/i

const cache = new Map<string, readonly LinkSpan[]>()

/** The links in a text. The same list for the same text: the canvas asks for it with every repaint. */
export function findLinkSpans(text: string): readonly LinkSpan[] {
  const known = cache.get(text)
  if (known) return known
  const spans = [...text.matchAll(RUNS)].flatMap(run =>
    find(run[0], { defaultProtocol: 'https' })
      .filter(link => IS_LINK.test(link.href))
      .map(({ start, end, href }) => ({ start: run.index + start, end: run.index + end, href })),
  )
  if (cache.size >= KEPT_TEXTS) cache.delete(cache.keys().next().value!)
  cache.set(text, spans)
  return spans
}

/** Whether a URL cell may hold the text. Shorthand numbers such as "192.168.1", which browsers expand, are no addresses. */
export function isValidUrlText(text: string): boolean {
  const trimmed = text.trim()
  if (!trimmed) return true
  if (/\s/.test(trimmed)) return false
  const hasScheme = /^[a-z][a-z\d+.-]*:/i.test(trimmed)
  const url = parseUrl(hasScheme ? trimmed : `https://${trimmed}`)
  if (!url) return false
  if (hasScheme) return true
  if (/^\d{1,3}(\.\d{1,3}){3}$/.test(url.hostname)) {
    const written = trimmed
      .split(/[/?#\\]/)[0]
      .split('@')
      .at(-1)!
      .split(':')[0]
    return written === url.hostname
  }
  const labels = url.hostname.split('.')
  return labels.length > 1 && labels.every(Boolean)
}

/** Whether a click on the text of a URL cell opens it. An address that runs code or holds a whole page never does. */
export function isOpenableUrl(text: string): boolean {
  const isUnsafe = ['javascript:', 'vbscript:', 'data:'].includes(parseUrl(text.trim())?.protocol ?? '')
  return text.trim() !== '' && isValidUrlText(text) && !isUnsafe
}

function parseUrl(text: string): URL | null {
  try {
    return new URL(text)
  } catch {
    return null
  }
}
