import type { Editor } from '@tiptap/core'
import * as Y from 'yjs'
import { base64ToBytes, bytesToBase64 } from '../../../../common/base64.ts'
import { randomId } from '../../../../common/randomId.ts'
import { getEditorSharedDoc, localIdOf } from '../../../editing/yjs/sharedDocument.ts'
import { hostBus } from '../../../shell/bus/hostBus.ts'
import { subscribeHostProps } from '../../../shell/config/hostConfiguration.ts'
import { translate } from '../../../shell/i18n.ts'
import { Platform } from '../../../shell/platform.ts'
import { showHostToast, ToastType } from '../../../shell/services/hostToast.ts'
import type { OfflineBinding } from '../../core/recovery/recoverySource.ts'
import { currentBinding, isBoundTo, recoverySessionKey } from '../offlineScope.ts'
import { setSuspendedTables, suspendedTables } from './lifecycleSuspension.ts'

type Phase = 'open' | 'prepare' | 'commit' | 'cancel' | 'checkpoint' | 'close'

/** The whole shared document, as the host keeps it while tables change. */
export interface LifecycleCheckpoint {
  memoId: string
  localId: string
  actorId: string
  /** Counts the checkpoints of one editor. */
  sequence: number
  stateBase64: string
}

export interface LifecycleRequest {
  requestId: string
  /** The same for "prepare" and for the "commit" or "cancel" that ends it. */
  operationId: string
  phase: Phase
  owner: { memoId: string; localId: string }
  /** One editor that has the memo open. */
  actorId: string
  checkpoint?: LifecycleCheckpoint
  /** With "prepare": the tables, and what becomes of them. */
  tableIds?: readonly string[]
  desired?: 'deleted' | 'active'
}

export interface LifecycleReply {
  requestId: string
  operationId: string
  success: boolean
  error?: string
  /** The tables of the offline scope that nobody may write to now. */
  snapshot?: { suspendedIds?: readonly string[] }
  /** To "open": operations that were prepared and never ended. The user is told that something failed. */
  interrupted?: readonly unknown[]
  /** To "open": Yjs updates in Base64 that the memo lacks, such as the last checkpoint. */
  updates?: readonly string[]
}

declare module '../../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.database.lifecycle.request': LifecycleRequest
    'editor.database.lifecycle.drained': { scope: string; actorId: string; requestId: string }
  }
  interface ToPage {
    'editor.database.lifecycle.reply': LifecycleReply
    'editor.database.lifecycle.state': { scope: string; suspendedIds: readonly string[] }
    'editor.database.lifecycle.drain': {
      scope: string
      actorId: string
      tableId: string
      requestId: string
    }
  }
}

/** The host's protection of one change of whole tables. */
export interface LifecycleTransaction {
  commit(): Promise<void>
  cancel(): Promise<void>
}

export type DatabaseLifecycle = ReturnType<typeof createDatabaseLifecycle>

const TIMEOUT_MS = 15_000
const CHECKPOINT_DELAY_MS = 50
const TIMED_OUT = 'LIFECYCLE_BRIDGE_TIMEOUT'

const sessions = () => import('../../core/index.ts')

/**
 * Has the native app protect changes of whole tables across crashes, as long as the memo belongs to an offline scope. The
 * scope and the memo's ids may change while it is open: the app then needs a new bridge.
 */
export function createDatabaseLifecycle(editor: Editor) {
  let bridge: ReturnType<typeof createBridge> | undefined
  let key = ''

  function connect() {
    if (key === recoverySessionKey()) return
    key = recoverySessionKey()
    bridge?.destroy()
    const binding = currentBinding()
    const yDoc = getEditorSharedDoc(editor)
    const isOfMemo = yDoc && localIdOf(yDoc) === binding?.localId
    bridge = binding && isOfMemo && Platform.isApp() ? createBridge(editor, yDoc, binding) : undefined
  }
  connect()
  const endProps = subscribeHostProps(connect)

  return {
    /** Asks the host to protect these tables until they have reached the desired state. Nothing where it doesn't do that. */
    prepare: (
      tableIds: readonly string[],
      desired: 'deleted' | 'active',
    ): Promise<LifecycleTransaction> | undefined => bridge?.prepare(tableIds, desired),
    destroy() {
      endProps()
      bridge?.destroy()
    },
  }
}

function createBridge(editor: Editor, yDoc: Y.Doc, binding: OfflineBinding) {
  const { scope, ...owner } = binding
  const actorId = randomId()
  const waiting = new Map<
    string,
    { operationId: string; settle(reply: LifecycleReply | undefined): void; timer: Timer }
  >()
  let sequence = 0
  let isDestroyed = false
  let hasCheckpoints = false
  let checkpointTimer: Timer | undefined

  const isLive = () => !isDestroyed && !editor.isDestroyed && isBoundTo(binding)

  function request(
    phase: Phase,
    extra: Partial<LifecycleRequest> = {},
    operationId = randomId(),
  ): Promise<LifecycleReply> {
    if (!isLive()) return Promise.reject(new Error('DOCUMENT_CHANGED'))
    const requestId = randomId()
    return new Promise((resolve, reject) => {
      const settle = (reply: LifecycleReply | undefined) => {
        clearTimeout(timer)
        waiting.delete(requestId)
        if (!reply || !isLive()) reject(new Error('DOCUMENT_CHANGED'))
        else if (reply.success) resolve(reply)
        else reject(new Error(reply.error || 'STORAGE_FAILED'))
      }
      const timer = setTimeout(() => {
        waiting.delete(requestId)
        reject(new Error(TIMED_OUT))
      }, TIMEOUT_MS)
      waiting.set(requestId, { operationId, settle, timer })
      hostBus.emit('editor.database.lifecycle.request', {
        requestId,
        operationId,
        phase,
        owner,
        actorId,
        ...extra,
      })
    })
  }

  function checkpoint(): LifecycleCheckpoint {
    if (!isLive()) throw new Error('DOCUMENT_CHANGED')
    const stateBase64 = bytesToBase64(Y.encodeStateAsUpdate(yDoc))
    return { ...owner, actorId, sequence: ++sequence, stateBase64 }
  }

  function applySnapshot(snapshot: LifecycleReply['snapshot']) {
    if (!isLive() || !Array.isArray(snapshot?.suspendedIds)) return
    setSuspendedTables(snapshot.suspendedIds.filter(id => typeof id === 'string'))
    void sessions().then(({ wakeGridSessions }) => wakeGridSessions())
  }

  async function open(): Promise<void> {
    const { snapshot, interrupted = [], updates = [] } = await request('open')
    applySnapshot(snapshot)
    if (interrupted.length && isLive()) {
      console.warn(
        '[databaseLifecycle] interrupted deletion requires review; protected pre-delete checkpoint retained',
        interrupted,
      )
      showHostToast(translate('common.operation.failed.label'), ToastType.ERROR)
    }
    if (!isLive() || !updates.length) return
    for (const update of updates) Y.applyUpdate(yDoc, base64ToBytes(update), 'database.lifecycle.recovery')
    hasCheckpoints = true
  }

  async function sendCheckpoint(): Promise<void> {
    await request('checkpoint', { checkpoint: checkpoint() })
  }
  function onUpdate() {
    if (!hasCheckpoints || !isLive()) return
    clearTimeout(checkpointTimer)
    checkpointTimer = setTimeout(() => {
      if (!isLive()) return
      sendCheckpoint().catch(error => console.warn('[databaseLifecycle] checkpoint not saved', error))
    }, CHECKPOINT_DELAY_MS)
  }
  editor.on('update', onUpdate)

  const endings = [
    hostBus.on('editor.database.lifecycle.reply', reply => {
      const asked = waiting.get(reply?.requestId)
      if (asked && asked.operationId === reply.operationId) asked.settle(reply)
    }),
    hostBus.on('editor.database.lifecycle.state', state => {
      if (state?.scope === scope) applySnapshot(state)
    }),
    hostBus.on('editor.database.lifecycle.drain', async drain => {
      const { tableId, requestId } = drain ?? {}
      if (!isLive() || drain.actorId !== actorId || drain.scope !== scope || !tableId || !requestId) return
      setSuspendedTables([...suspendedTables(), tableId])
      const { drainGridSessions } = await sessions()
      await drainGridSessions()
      if (isLive()) hostBus.emit('editor.database.lifecycle.drained', { scope, actorId, requestId })
    }),
  ]

  // What the host says right after its answer counts, too.
  let opening = open()
  opening.catch(error => {
    if (isLive()) console.warn('[databaseLifecycle] recovery unavailable', error)
  })

  return {
    async prepare(tableIds: readonly string[], desired: 'deleted' | 'active'): Promise<LifecycleTransaction> {
      await opening.catch(() => {
        opening = request('open').then(reply => applySnapshot(reply.snapshot))
        return opening
      })
      const operationId = randomId()
      const cancel = async () => void (await request('cancel', {}, operationId))
      try {
        await request('prepare', { tableIds, desired, checkpoint: checkpoint() }, operationId)
      } catch (error) {
        // The host may have stopped the tables without a word.
        cancel().catch(() => {})
        throw error
      }
      return {
        async commit() {
          const content = { checkpoint: checkpoint() }
          try {
            await request('commit', content, operationId)
          } catch {
            await request('commit', content, operationId).catch(error => {
              throw error.message === TIMED_OUT ? new Error('LIFECYCLE_COMMIT_UNCERTAIN') : error
            })
          }
          hasCheckpoints = true
        },
        cancel,
      }
    },

    destroy() {
      if (isDestroyed) return
      clearTimeout(checkpointTimer)
      if (isBoundTo(binding)) {
        if (hasCheckpoints && isLive()) sendCheckpoint().catch(() => {})
        const ids = { requestId: randomId(), operationId: randomId() }
        hostBus.emit('editor.database.lifecycle.request', { ...ids, phase: 'close', owner, actorId })
      }
      isDestroyed = true
      editor.off('update', onUpdate)
      for (const end of endings) end()
      for (const { settle } of [...waiting.values()]) settle(undefined)
    },
  }
}

type Timer = ReturnType<typeof setTimeout>
