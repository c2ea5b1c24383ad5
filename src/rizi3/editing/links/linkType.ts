/** Whether a link leads to a memo. It is kept with the link. */
export type LinkType = 'MEMO' | 'NORMAL'

export function linkTypeOf(address: unknown): LinkType {
  return isMemoLink(address) ? 'MEMO' : 'NORMAL'
}

function isMemoLink(address: unknown): boolean {
  return /^https?:\/\/[^/\s]+\/(docs|memo)\/[\da-f]{24}([/?#]\S*)?$/i.test(String(address))
}
