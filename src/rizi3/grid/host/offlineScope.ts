import { isRecord } from '../../../common/isRecord.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import type { HostProps } from '../../shell/config/hostProps.ts'
import type { OfflineIntake } from '../../shell/config/hostPropsSources.ts'
import type { GridRecoverySource, OfflineBinding } from '../core/recovery/recoverySource.ts'

// Loads with every memo, so nothing here needs the grid's engine.

export const OFFLINE_SYNC_PROTOCOL = 1

/** The page's part in each open table that belongs to an offline scope of the host. */
export const recoverySources = new Set<GridRecoverySource>()

/** The memo that the page shows to a host which takes over unsent edits; nothing where the host doesn't. */
export function currentBinding(): OfflineBinding | undefined {
  const props: Partial<HostProps> = getHostProps() ?? {}
  const { gridOfflineScope: scope, documentId = '', docLocalId = '' } = props
  if (typeof scope !== 'string' || !scope || props._deactivated) return undefined
  return { scope, memoId: documentId, localId: docLocalId }
}

const keyOf = (binding: OfflineBinding | undefined) =>
  binding ? JSON.stringify([binding.scope, binding.memoId, binding.localId]) : ''

/** Another text whenever tables need a new session, because the page shows another memo to the host. */
export const recoverySessionKey = (): string => keyOf(currentBinding())

export const isBoundTo = (binding: OfflineBinding): boolean => keyOf(binding) === recoverySessionKey()

/** What the database tables do when the host asks for unsent edits, or shows another memo. */
export const gridOffline: OfflineIntake = {
  async handleOfflineFlushRequest(subApp, payload, reply) {
    const binding = currentBinding()
    if (!subApp || !reply || !binding || !isRecord(payload)) return
    const { _source, requestId, memoId, localId, offlineSyncProtocol } = payload
    const isForUs = _source === subApp && memoId === binding.memoId && localId === binding.localId
    if (!isForUs || !requestId) return
    let success = false
    if (offlineSyncProtocol === OFFLINE_SYNC_PROTOCOL) {
      const open = [...recoverySources].filter(source => isBoundTo(source.binding))
      const closed = await Promise.all(open.map(source => source.close()))
      success = closed.every(Boolean) && isBoundTo(binding)
    }
    reply({ requestId, offlineSyncProtocol: OFFLINE_SYNC_PROTOCOL, memoId, localId, success })
  },

  /** Sources of another memo would keep its tables' locks, and nobody could send for them. */
  syncGridOfflineScope() {
    for (const source of [...recoverySources]) if (!isBoundTo(source.binding)) source.dispose()
  },
}
