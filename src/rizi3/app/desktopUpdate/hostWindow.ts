import { getContainer } from '../../shell/container.ts'

const CANDIDATES = {
  self: () => window,
  parent: () => window.parent,
  top: () => window.top,
  global: () => globalThis as unknown as Window,
  raw: () => getContainer()?.rawWindow,
  rawParent: () => getContainer()?.rawWindow?.parent,
  rawTop: () => getContainer()?.rawWindow?.top,
  frame: () => window.frameElement?.ownerDocument.defaultView,
  frameParent: () => window.frameElement?.ownerDocument.defaultView?.parent,
}

/** A window near this page, or none where the browser denies it. */
export function resolveWindowCandidate(kind: keyof typeof CANDIDATES): Window | undefined {
  try {
    return CANDIDATES[kind]() ?? undefined
  } catch {
    return undefined
  }
}

const otherThanSelf = (candidate: Window | undefined) => (candidate === window ? undefined : candidate)

/** The host's main window, which holds the container of this page. None when the page stands alone. */
export const parentWindow = (): Window | undefined =>
  otherThanSelf(resolveWindowCandidate('raw')) ?? otherThanSelf(resolveWindowCandidate('parent'))

/** The window that all editors of one desktop window share. */
export const sharedWindow = (): Window => parentWindow() ?? window

/** Found in the addresses of windows that the host opens beside its main one. */
const OTHER_WINDOWS = ['about:blank', '/login', '/popup', '/notification', '/print']

interface WindowInspection {
  accessible: boolean
  isSelf: boolean
  isLikelyMainTab: boolean
  href?: string
  pathname?: string
  hash?: string
  reason?: string
  error?: string
}

export function inspectParentWindow(target = parentWindow()): WindowInspection {
  const unknown = { accessible: false, isSelf: false, isLikelyMainTab: false }
  if (!target) return { ...unknown, reason: 'parent window not found' }
  try {
    const { href, pathname, hash } = target.location
    const pattern = OTHER_WINDOWS.find(each => [href, pathname, hash].join(' ').includes(each))
    const reason = pattern ? `matched non-main pattern: ${pattern}` : 'no non-main pattern matched'
    return {
      accessible: true,
      isSelf: target === window,
      href,
      pathname,
      hash,
      isLikelyMainTab: !pattern,
      reason,
    }
  } catch (error) {
    return { ...unknown, error: (error as Error).message }
  }
}
