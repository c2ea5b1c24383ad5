import type { HistoryRecorder } from '../actions/historyRecorder.ts'
import type { Flusher } from '../flush/flusher.ts'
import type { OpJournal } from '../journal/opJournal.ts'
import type { RequestOf } from '../model/request.ts'
import type { Inbox } from '../realtime/inbox.ts'
import type { RowCoordinator } from '../rows/rowCoordinator.ts'
import type { GridStore } from '../store/gridStore.ts'
import type { ViewCatalog } from '../views/viewCatalog.ts'
import type { ViewDrafts } from '../views/viewDrafts.ts'
import type { GridSessionOptions, LostColumn } from './sessionOptions.ts'
import type { TrackedWrites } from './trackedWrites.ts'

/** What the parts of one session share. */
export interface SessionParts {
  options: GridSessionOptions
  store: GridStore
  journal: OpJournal
  coordinator: RowCoordinator
  flusher: Flusher
  inbox: Inbox
  tracked: TrackedWrites
  recorder: HistoryRecorder
  views: ViewCatalog
  drafts: ViewDrafts
  /** False once the session is over or another account is signed in. */
  isActive(): boolean
  isOnline(): boolean
  requestFlush(): void
  /** What happens to unsent writes of a column that is gone. */
  lost: {
    dropField(fieldId: string): Promise<LostColumn>
    refuseColumn(request: RequestOf<'field/create'>, error: string): Promise<void>
  }
  queueChanged(): void
  settleEarly(): Promise<void>
}
