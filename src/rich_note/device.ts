const PHONES =
  /phone|pad|pod|ios|Android|Mobile|BlackBerry|IEMobile|MQQBrowser|JUC|Fennec|wOSBrowser|BrowserNG|WebOS|Symbian/i

/** False on phones and tablets, also on those that call themselves a Macintosh. */
export function isPc(): boolean {
  const { userAgent, maxTouchPoints } = navigator
  return !PHONES.test(userAgent) && !(/Macintosh/i.test(userAgent) && maxTouchPoints > 1)
}

/** An iPad that calls itself a Macintosh. */
export function isIPadFn(): boolean {
  const { userAgent, platform, maxTouchPoints } = navigator
  const isSafari = userAgent.includes('Safari') && userAgent.includes('Version')
  return isSafari && !userAgent.includes('iPhone') && platform === 'MacIntel' && maxTouchPoints > 1
}
