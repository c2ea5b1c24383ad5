import { useEffect, useRef, useState } from 'react'
import { randomId } from '../../../../common/randomId.ts'
import { subscribeHostProps } from '../../../shell/config/hostConfiguration.ts'
import {
  acquireGridSession,
  type GridSession,
  getRuntime,
  gridSessions,
  openGridTable,
  presetFromAddress,
  reportError,
  subscribeTableIds,
  t,
  type Unavailable,
} from '../../core/index.ts'
import { createTableView, type TableView } from './tableView.ts'

export interface OpenTableOptions {
  tableId: string
  viewId?: string
  /** The server's id of the table; nothing while it has none. */
  wireTableId?(): string | undefined
  /** Its name until the server tells the present one: this device keeps none. */
  initialName?: string
  adoptFrom?: string
  readonly: boolean
  presence?: 'on-selection'
  onUnavailable?(reason: Unavailable): void
}

export interface OpenTable {
  session: GridSession
  view: TableView
  /** Tries again to load the table, after that has failed. */
  retry?(): void
}

/** One for each page: others tell our own edits apart by it. */
const clientId = randomId()

/** Shown in place of every table, and sent nowhere. */
const preset = presetFromAddress()

const sessionKey = () => JSON.stringify([getRuntime().cacheKey ?? '', getRuntime().recoverySessionKey ?? ''])

/** Opens a table for as long as a component shows it. Another account, or a new owner of its writes, opens it anew. */
export function useOpenTable(options: OpenTableOptions): OpenTable | null {
  const { tableId, viewId, presence } = options
  const latest = useRef(options)
  latest.current = options
  const [open, setOpen] = useState<OpenTable | null>(null)
  const [owner, setOwner] = useState(sessionKey)

  useEffect(() => subscribeHostProps(() => setOwner(sessionKey())), [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the owner isn't read, but a new one needs a new session
  useEffect(() => {
    const held = acquireGridSession(
      preset
        ? { tableId: preset.tableId, clientId, isolated: true, wireTableId: () => undefined }
        : {
            tableId,
            clientId,
            wireTableId: latest.current.wireTableId && (() => latest.current.wireTableId?.()),
            initialName: latest.current.initialName,
            presenceOnSelection: presence === 'on-selection',
          },
    )
    const { session, key } = held
    const canWrite = () => !latest.current.readonly
    const view = createTableView(session, { viewId, canWrite })
    let isLeft = false
    let isOpened = false

    async function load() {
      if (isLeft || isOpened) return
      setOpen({ session, view })
      try {
        if (preset) await session.setPresetData(preset.fields, preset.rows)
        isOpened =
          preset !== undefined ||
          (await openGridTable(held, {
            formerTableId: latest.current.adoptFrom,
            isReadonly: () => latest.current.readonly,
            onUnavailable: reason => !isLeft && latest.current.onUnavailable?.(reason),
          }))
      } catch (error) {
        if (isLeft || !session.isActive()) return
        const message = t('memo.database.load.failed')
        reportError({ kind: 'loadFailed', step: 'load', message, detail: error })
      }
      if (isLeft) return
      if (!isOpened) setOpen({ session, view, retry })
      await view.read()
    }
    const retry = () => void load()
    window.addEventListener('online', retry)
    let isNamed = Boolean(session.wireTableId())
    // Once the server knows the table, there is something to read.
    const endIds = subscribeTableIds(() => {
      if (isNamed || !session.wireTableId()) return
      isNamed = true
      isOpened = false
      gridSessions.invalidateOpened(key, session)
      retry()
    })
    const endRevoked = session.subscribeRevoked(() => latest.current.onUnavailable?.('forbidden'))
    retry()
    return () => {
      isLeft = true
      endRevoked()
      window.removeEventListener('online', retry)
      endIds()
      view.dispose()
      held.release()
      setOpen(null)
    }
  }, [tableId, viewId, presence, owner])

  return open
}
