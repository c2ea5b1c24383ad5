export interface MemoLinkTextOptions {
  removeProtocol: boolean
  removeWww: boolean
  /** Shows the host alone. */
  preferDomain: boolean
  maxLength?: number
  /** Stands for an address that leaves nothing to show. */
  fallbackText: string
}

const DEFAULTS: MemoLinkTextOptions = {
  removeProtocol: true,
  removeWww: true,
  preferDomain: false,
  maxLength: 40,
  fallbackText: 'Link',
}

export const LINK_TEXTS = {
  default: DEFAULTS,
  detailed: { ...DEFAULTS, removeWww: false, maxLength: 60 },
} satisfies Record<string, MemoLinkTextOptions>

/** The short visible text of a link. */
export function formatMemoLinkText(address: string, options: Partial<MemoLinkTextOptions> = {}): string {
  const { removeProtocol, removeWww, preferDomain, maxLength, fallbackText } = { ...DEFAULTS, ...options }
  if (typeof address !== 'string') return fallbackText
  let text = address.trim()
  if (removeProtocol) text = text.replace(/^https?:\/\//i, '').replace(/^ftp:\/\//i, '')
  if (removeWww) text = text.replace(/^www\./i, '')
  // Without preferDomain, a.test/one/two/three becomes a.test/one. A protocol that was kept
  // prevents this cut, since another slash follows its first one.
  text = preferDomain ? text.replace(/[/?#].*$/s, '') : text.replace(/^([^/]+\/[^/?#][^/]*)\/.*$/s, '$1')
  // The dots count towards the limit: at 25, 22 characters stay.
  if (maxLength && text.length > maxLength) text = `${text.slice(0, maxLength - 3)}...`
  return text || fallbackText || 'Link'
}
