const UNSAFE = /^(javascript|vbscript|data|blob):/i

/** Whether an address may be opened or written into the page: it must neither run nor carry content of its own. */
export function isHarmlessAddress(address: string): boolean {
  // Browsers read over control characters and blanks in a scheme.
  return !UNSAFE.test(address.replace(/[\s\p{Cc}]/gu, ''))
}

/** Opens a link of the memo: inside the app through the app, elsewhere in a new window. */
export function openMemoLink(url: string): void {
  if (!url || !isHarmlessAddress(url)) return
  if (!isPhoneOrWebView()) {
    window.open(url, '_blank', 'noopener')
    return
  }
  setTimeout(() => {
    if (window.vesk?.navigateTo) window.vesk.navigateTo({ schemeUrl: url, host: hostKind(url) })
    else location.href = url
  }, 10)
}

/** What the app opens the link with. */
function hostKind(url: string): string {
  if (/https?:\/\//.test(url)) return 'web'
  if (url.includes('@')) return 'mail'
  return url.includes('tel:') ? 'contact' : ''
}

function isPhoneOrWebView(): boolean {
  return /Orvik|Android|iPhone|iPad|iPod|Mobile/.test(navigator.userAgent)
}
