import { openLink } from '../../editing/links/openLink.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getContainer } from '../../shell/container.ts'
import { Platform } from '../../shell/platform.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.memoLink.open': { memoId: string; anchor?: string }
  }
}

/** Opens another memo: in the app itself, or in a new window of the web. */
export function openMemo(memoId: string) {
  if (Platform.isApp()) return hostBus.emit('editor.memoLink.open', { memoId })
  const origin = resolveHostOrigin()
  if (origin) openLink(`${origin}/memo/${encodeURIComponent(memoId)}`)
  else console.warn('[MemoLinkBlot] 无法解析宿主 origin，跳过跳转', { memoId })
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
