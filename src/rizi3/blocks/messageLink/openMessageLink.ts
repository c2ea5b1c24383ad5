import { hostBus } from '../../shell/bus/hostBus.ts'
import { getSubAppName } from '../../shell/container.ts'

/** The link to chat messages that the app's copy function makes, with its id. Null for any other address. */
export function parseCopyLink(
  address: unknown,
  expectedId?: unknown,
): { url: string; linkId: string } | null {
  if (typeof address !== 'string' || !address || address.trim() !== address) return null
  if (expectedId !== undefined && expectedId !== null && typeof expectedId !== 'string') return null
  try {
    const { protocol, username, password, pathname, searchParams } = new URL(address)
    const named = searchParams.getAll('linkId')
    if (!['http:', 'https:'].includes(protocol) || username || password || named.length > 1) return null
    const inPath = /^\/copylink\/([^/]+)\/?$/.exec(pathname)?.[1]
    const isBare = /^\/copylink\/?$/.test(pathname)
    const linkId = inPath ? decodeURIComponent(inPath) : isBare ? (named[0] ?? '') : ''
    if (!linkId.trim() || (named.length && named[0] !== linkId) || (expectedId && expectedId !== linkId))
      return null
    return { url: address, linkId }
  } catch {
    return null
  }
}

/** Has the host show the messages behind a copied link. Answers whether it is one. */
export function openMessageLink(address: string, expectedId?: string): boolean {
  const link = parseCopyLink(address, expectedId)
  if (link)
    hostBus.emit('editor.card.preview', {
      cardType: 'messageLinkBlot',
      ...link,
      _source: getSubAppName() ?? '',
    })
  return link !== null
}
