import { withoutTokens } from '../../../common/maskedText.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'

let hasWarned = false

/** The address of the grid's socket; empty when the host gives none and none can be derived. */
export function gridSocketUrl(): string {
  const { databaseWsUrl = '', wsUrl = '' } = getHostProps() ?? {}
  const given = databaseWsUrl.trim()
  if (given) return given.replace(/\/$/, '')
  const derived = besideMemoSocket(wsUrl)
  if (!hasWarned) {
    hasWarned = true
    console.warn(
      `[grid] 宿主未提供 hostProps.databaseWsUrl，暂按 wsUrl 换端口推导（memo 446 → grid 447）。端口属于部署配置，推错时只会在 socket 客户端 12 秒连接超时后静默失败，请宿主提供完整地址。wsUrl=${withoutTokens(wsUrl) || '(空)'}，推导结果=${withoutTokens(derived) || '(推不出来)'}`,
    )
  }
  return derived
}

/** The memo's socket listens on port 446, the grid's on 447. */
function besideMemoSocket(wsUrl: string): string {
  const match = /^(\w+:\/\/[^/]+:)446(?=\/|$)/.exec(wsUrl.trim())
  return match ? `${match[1]}447` : ''
}
