import { getContainer } from './container.ts'

const userAgent = () => globalThis.navigator?.userAgent ?? ''

/** Where the page runs. */
export const Platform = {
  /** Inside the native app's web view. */
  isApp: (): boolean => !Platform.isEmbedded() && userAgent().includes('Orvik'),
  /** Inside the micro-frontend container of a web or desktop host. */
  isEmbedded: (): boolean => getContainer() !== undefined,
  isAndroid: (): boolean => userAgent().includes('Android'),
  isIOS: (): boolean => /iPhone|iPad|iPod/.test(userAgent()) || isTabletPosingAsComputer(),
  /** In Safari, in web views of Macs, and in every browser of iPhones and iPads. */
  isWebKit: (): boolean => (globalThis.navigator?.vendor ?? '').startsWith('Apple'),
}

function isTabletPosingAsComputer(): boolean {
  return userAgent().includes('Macintosh') && navigator.maxTouchPoints > 1
}
