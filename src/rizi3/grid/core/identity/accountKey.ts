import { getHostProps } from '../../../shell/config/hostConfiguration.ts'
import { getRuntime } from '../runtime.ts'
import { gridTrace } from '../trace.ts'

const POLL_MS = 50
const PATIENCE_MS = 5000

const keyInAddress = () => new URLSearchParams(globalThis.location?.search).get('gridCacheKey') ?? ''

/**
 * The signed-in account, under which this device keeps tables: the host names it, or the address of a page that was opened
 * without one. Where neither does, the user stands for it. Empty before there is one: then nothing outlives the page.
 */
export const getGridCacheKey = (): string =>
  getHostProps()?.accountId || keyInAddress() || getHostProps()?.userId || ''

/** Resolves with the account once it is known, or with nothing after a while: then tables live in memory only. */
export function waitForCacheKey(timeoutMs = PATIENCE_MS): Promise<string | undefined> {
  const start = Date.now()
  const known = (): string | undefined => {
    const { cacheKey } = getRuntime()
    if (!cacheKey) return undefined
    const source = cacheKey === keyInAddress() ? 'query 注入' : 'hostProps'
    gridTrace('cacheKey:ready', { 等待: `${Date.now() - start}ms`, 来源: source })
    return cacheKey
  }
  const atOnce = known()
  if (atOnce) return Promise.resolve(atOnce)
  gridTrace('cacheKey:waiting', { 超时: `${timeoutMs}ms` })
  return new Promise(resolve => {
    const timer = setInterval(() => {
      const key = known()
      const isLate = Date.now() - start >= timeoutMs
      if (!key && !isLate) return
      clearInterval(timer)
      if (!key) {
        gridTrace('cacheKey:timeout', {
          超时: `${timeoutMs}ms`,
          后果: '以内存模式继续 —— 离线缓存跨刷新不存活',
          提示: '浏览器直开可用 ?gridCacheKey=xxx 注入',
        })
      }
      resolve(key)
    }, POLL_MS)
  })
}
