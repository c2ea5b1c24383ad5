/** Where the product stores pictures. */
const OWN_DOMAINS = ['.orvik.com', '.orvik.cn', '.orvik.jp', '.orvik.net']

/** Whether a picture lies on the product's own storage, and so stays for everybody who sees the memo. */
export function isOwnHostImage(address: unknown): boolean {
  if (typeof address !== 'string') return false
  const text = address.trim()
  if (text.startsWith('blob:')) return true
  try {
    const { hostname, origin } = new URL(text)
    const isListed = OWN_DOMAINS.some(domain => `.${hostname.toLowerCase()}`.endsWith(domain))
    return isListed || (hostname !== '' && origin === globalThis.location?.origin)
  } catch {
    return false
  }
}

/** Whether the host should fetch and store a picture. It never gets an address of this device. */
export function needsReupload(address: unknown): address is string {
  return (
    typeof address === 'string' && /^\s*(https?:|data:image\/)/i.test(address) && !isOwnHostImage(address)
  )
}

export function imageFileNameFromUrl(address: string): string {
  try {
    const name = new URL(address).pathname.split('/').at(-1)!
    if (name.includes('.') && !address.startsWith('data:')) return decodeURIComponent(name)
  } catch {
    // Named by the time, below.
  }
  return `image_${Date.now()}.jpg`
}
