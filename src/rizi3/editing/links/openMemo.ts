import { hostBus } from '../../shell/bus/hostBus.ts'
import { getContainer } from '../../shell/container.ts'
import { Platform } from '../../shell/platform.ts'
import { openLink } from './openLink.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.memoLink.open': { memoId: string; anchor?: string }
  }
}

/** Opens another memo: in the app itself, or in a new window of the web. */
export function openMemo(memoId: string) {
  if (Platform.isApp()) return hostBus.emit('editor.memoLink.open', { memoId })
  const address = memoAddress(memoId)
  if (address) openLink(address)
  else console.warn('[MemoLinkBlot] 无法解析宿主 origin，跳过跳转', { memoId })
}

/** A memo's web address, or that of a place in it; null where the host's own address is unknown. */
export function memoAddress(memoId: string, anchor?: string): string | null {
  const origin = resolveHostOrigin()
  const place = anchor ? `?anchor=${encodeURIComponent(anchor)}` : ''
  return origin && `${origin}/memo/${encodeURIComponent(memoId)}${place}`
}

/** The address under which memos open on the web. */
export function resolveHostOrigin(): string | null {
  const candidates = [
    () => getContainer()?.props?.mainHostPath,
    () => getContainer()?.rawWindow?.location.origin,
    () => window.location.origin,
  ]
  for (const candidate of candidates) {
    try {
      const origin = candidate()
      if (typeof origin === 'string' && origin.includes('//')) return origin.replace(/\/+$/, '')
    } catch {
      // A window of another origin tells nothing.
    }
  }
  return null
}
