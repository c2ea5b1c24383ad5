import { createEmitter } from '../../../../common/createEmitter.ts'
import { listenToPage } from '../../../../common/listenToPage.ts'
import { RETRY_DELAYS_MS } from '../model/contract.ts'
import { generateObjectId } from '../model/ids.ts'
import { getRuntime } from '../runtime.ts'
import { gridTrace } from '../trace.ts'
import { identityFailureOf, resolveTableId, type TableParent } from './resolveTableId.ts'
import { readRowInitMode } from './rowInitMode.ts'

/** What came of asking for a block's table. */
export interface IdentityResult {
  localId: string
  /** Empty when there is none. */
  tableId: string
  /** Nobody asks again by themselves. */
  terminal: boolean
}

interface Effort {
  /** The account that the block was made for. */
  cacheKey: string
  since: number
  attempts: number
  parent: TableParent
  terminal: boolean
  /** Takes back the next attempt. */
  cancel?(): void
}

/** A table that got no id in so long won't get one without somebody's help. */
const LONGEST_EFFORT_MS = 24 * 60 * 60 * 1000

const efforts = new Map<string, Effort>()
const results = createEmitter<IdentityResult>()
const madeHere = new Set<string>()

export const newGridLocalId = (): string => generateObjectId()

/** A block that was made in this page, or on this device while it was offline, may start from an empty table of its own. */
export const markGridCreatedHere = (localId: string): void => void madeHere.add(localId)
export const isGridCreatedHere = (localId: string): boolean =>
  madeHere.has(localId) || readRowInitMode(getRuntime().cacheKey ?? '', localId) === 'local'

/** Asks the server for a block's table until it has one. Whoever waits for it subscribes. */
export function startTableIdentity(localId: string, parent: TableParent): void {
  stopTableIdentity(localId)
  const cacheKey = getRuntime().cacheKey ?? ''
  efforts.set(localId, { cacheKey, since: Date.now(), attempts: 0, parent, terminal: false })
  void ensureTableId(localId)
}

export function stopTableIdentity(localId: string): void {
  efforts.get(localId)?.cancel?.()
  efforts.delete(localId)
}

export const subscribeTableIdentity = results.subscribe

/** Whether somebody still asks for a block's table; nothing when nobody ever did. */
export function tableIdentityStatus(localId: string): { terminal: boolean; pending: boolean } | undefined {
  const effort = efforts.get(localId)
  return effort && { terminal: effort.terminal, pending: !effort.terminal }
}

/** Asks once. Without an answer it plans the next time. */
export async function ensureTableId(localId: string): Promise<void> {
  const effort = efforts.get(localId)
  if (!effort || effort.terminal) return
  effort.cancel?.()
  const account = getRuntime().cacheKey ?? ''
  effort.cacheKey ||= account
  // A block is only resolved under the account that it was made in.
  if (!account || account !== effort.cacheKey) return plan(localId, effort)
  if (Date.now() - effort.since > LONGEST_EFFORT_MS) {
    gridTrace('ensure: 超过年龄兜底，停止自动重试', { localId })
    return giveUp(localId, effort)
  }
  effort.attempts++
  const tableId = await resolveTableId(localId, effort.parent)
  if (efforts.get(localId) !== effort) return
  if (tableId) {
    efforts.delete(localId)
    results.emit({ localId, tableId, terminal: false })
  } else if (identityFailureOf(localId) === 'terminal') {
    gridTrace('ensure: 终态失败，不再自动重试', { localId })
    giveUp(localId, effort)
  } else {
    plan(localId, effort)
  }
}

/** Tries again after a while, or as soon as the device is online again. */
function plan(localId: string, effort: Effort) {
  const again = () => void ensureTableId(localId)
  const delay = RETRY_DELAYS_MS[Math.min(effort.attempts, RETRY_DELAYS_MS.length - 1)]
  const timer = setTimeout(again, delay)
  const endListening = listenToPage('online', again)
  effort.cancel = () => {
    clearTimeout(timer)
    endListening()
  }
}

function giveUp(localId: string, effort: Effort) {
  effort.terminal = true
  results.emit({ localId, tableId: '', terminal: true })
}
