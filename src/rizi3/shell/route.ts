import { useSyncExternalStore } from 'react'
import { createEmitter } from '../../common/createEmitter.ts'
import { Platform } from './platform.ts'

/** The path inside a container, whose page has an address of its own. */
let pathInContainer = '/'
const pathChanges = createEmitter()

/** The path of the shown page, such as "/preview". It stands in the hash of the page's address. */
function currentPath(): string {
  const address = Platform.isEmbedded() ? pathInContainer : location.hash.slice(1)
  return `/${address.replace(/[?#].*/, '').replace(/^\/+|\/+$/g, '')}`
}

export function usePath(): string {
  return useSyncExternalStore(listen, currentPath)
}

/** Shows the page at a path, as a new entry of the browser's history unless it takes the place of the current one. */
export function navigate(path: string, { replace = false } = {}) {
  if (Platform.isEmbedded()) pathInContainer = path
  else history[replace ? 'replaceState' : 'pushState'](null, '', `#${path}`)
  pathChanges.emit()
}

/** The parameters that a path has for a pattern such as "/database/:memoId"; nothing when it doesn't match. */
export function matchPath(pattern: string, path: string): Record<string, string> | undefined {
  const match = new RegExp(`^${pattern.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`, 'i').exec(path)
  if (!match) return undefined
  return Object.fromEntries(Object.entries(match.groups ?? {}).map(([name, value]) => [name, decode(value)]))
}

function decode(value: string): string {
  try {
    return decodeURIComponent(value)
  } catch {
    return value
  }
}

function listen(changed: () => void): () => void {
  const unsubscribe = pathChanges.subscribe(changed)
  // Fires for a changed hash, too.
  window.addEventListener('popstate', changed)
  return () => {
    unsubscribe()
    window.removeEventListener('popstate', changed)
  }
}
