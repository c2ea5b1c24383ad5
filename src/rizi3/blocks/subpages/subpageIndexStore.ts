import { createEmitter } from '../../../common/createEmitter.ts'
import { isRecord } from '../../../common/isRecord.ts'
import type { ApiEnvelope } from '../../shell/services/requestServer.ts'

/** A memo below the open one. */
export interface Subpage {
  id: string
  title?: string
  /** 6 is a meeting, 7 a database. */
  fromType?: number
  children?: readonly Subpage[]
}

export interface SubpageIndexSnapshot {
  items: readonly Subpage[]
  /** The server has more than it sent. */
  isTruncated: boolean
  status: 'idle' | 'loading' | 'ready' | 'denied' | 'deleted' | 'error'
}

type Read = (memoId: string) => Promise<ApiEnvelope<Partial<SubpageIndexSnapshot> | null>>

const NOTHING = { items: [], isTruncated: false }
const REFUSALS: Readonly<Record<number, SubpageIndexSnapshot['status']>> = {
  40300: 'denied',
  40400: 'deleted',
}

/** The subpages of one memo at a time, for all indexes of an editor. */
export class SubpageIndexStore {
  private snapshot: SubpageIndexSnapshot = { ...NOTHING, status: 'idle' }
  private readonly changes = createEmitter()
  /** Answers of an earlier one count no more. */
  private generation = 0
  private isScheduled = false
  private isDisposed = false
  private identity = ''
  private memoId = ''

  constructor(private readonly read: Read) {}

  getSnapshot = () => this.snapshot

  subscribe = this.changes.subscribe

  publish(change: Partial<SubpageIndexSnapshot>) {
    if (this.isDisposed) return
    this.snapshot = { ...this.snapshot, ...change }
    this.changes.emit()
  }

  /** Switches to another memo or user. */
  setIdentity(identity: string, memoId: string) {
    if (identity === this.identity && memoId === this.memoId) return
    Object.assign(this, { identity, memoId })
    this.generation++
    this.publish({ ...NOTHING, status: 'idle' })
  }

  /** Asks the server unless it was asked before. */
  load() {
    if (this.snapshot.status === 'idle') this.refresh()
  }

  /** Asks the server anew. Several calls in one turn make one request. */
  refresh() {
    if (this.isDisposed || !this.memoId) return
    this.generation++
    if (this.isScheduled) return
    this.isScheduled = true
    queueMicrotask(() => {
      this.isScheduled = false
      void this.ask()
    })
  }

  private async ask() {
    if (this.isDisposed || !this.memoId) return
    const { generation } = this
    this.publish({ status: 'loading' })
    const { code, data } = await this.read(this.memoId)
    if (this.isDisposed || generation !== this.generation) return
    if (REFUSALS[code]) this.publish({ ...NOTHING, status: REFUSALS[code] })
    else if (code === 0 && Array.isArray(data?.items))
      this.publish({
        items: subpagesIn(data.items),
        isTruncated: Boolean(data.isTruncated),
        status: 'ready',
      })
    else this.publish({ status: 'error' })
  }

  dispose() {
    this.isDisposed = true
  }
}

/** Each copy of the memo draws them, too: one of the wrong kind would stop it. */
function subpagesIn(items: unknown): Subpage[] {
  if (!Array.isArray(items)) return []
  return items.filter(isRecord).map(({ id, title, fromType, children }) => ({
    id: String(id),
    title: typeof title === 'string' || typeof title === 'number' ? String(title) : undefined,
    fromType: Number(fromType),
    children: subpagesIn(children),
  }))
}
