import { AttributePool } from '../changeset/attributePool.ts'
import { checked, isIdentity, unpack } from '../changeset/pack.ts'
import { moveToPool, prepareForWire } from '../changeset/wire.ts'
import {
  areOtherMemos,
  type MemoNames,
  type SaveAnswer,
  type SaveRequest,
  type ServerMessage,
  type UserChange,
} from './messages.ts'
import {
  acknowledge,
  isOnServer,
  mergeRemote,
  newPad,
  type PadState,
  recordEdit,
  submitPending,
} from './padState.ts'
import { SendLoop } from './sendLoop.ts'

interface SyncOptions {
  /** The app's name for a memo on the server. */
  id: string
  /** The app's own id of the memo. */
  localId: string
  /** The app saves; the page only reports what there is to save. */
  manualSave: boolean
  /** A memo of the older HTML form is being turned into a pad. */
  upgradeMemo: boolean
}

const DEFAULTS: SyncOptions = { id: '', localId: '', manualSave: false, upgradeMemo: false }

export interface Outside {
  /** Hands a change to the app, which carries it to the server. Nothing may leave once another memo is open. */
  save(
    request: SaveRequest,
    memo: { localId: string; isMeantBy(names: MemoNames): boolean; onAnswer(answer: SaveAnswer): void },
  ): void
  /** Hands the memo's state to the app, which can reopen it from there. */
  cacheMemoState(): void
  /** Puts another writer's change on the screen. */
  show(changeset: string, pool: AttributePool): void
  /** Whether the user may change the memo. */
  mayWrite(): boolean
}

/** Reports to the app, and the changes that leave with them, wait this long for more to join. */
const REPORT_DELAY = 300

/**
 * Keeps the open memo and the server in step. A change leaves only after a report to the app that holds it under the
 * same name: whenever the page ends, the memo reopens with all that was reported, and the server takes nothing twice.
 */
export class MemoSync {
  state = newPad()
  options: SyncOptions = { ...DEFAULTS }
  private editCount = 0
  /** Messages of the server that can't be taken yet, because earlier ones are missing. */
  private waiting: ServerMessage[] = []
  private reportTimer?: ReturnType<typeof setTimeout>
  private lastReport = 0
  private readonly loop: SendLoop

  constructor(private readonly outside: Outside) {
    this.loop = new SendLoop(request => {
      const memo = this.options
      const isOpen = () => this.options === memo
      outside.save(request, {
        localId: memo.localId,
        isMeantBy: names => isOpen() && !areOtherMemos(names, memo),
        onAnswer: answer => isOpen() && this.learnIds(answer),
      })
    })
  }

  /** The last change that was sent, for the report. */
  get lastSent(): UserChange | undefined {
    return this.loop.attempt?.userChange
  }

  /** Leaves the memo that was open for another one. Whatever of the old one was not saved stays in its last report. */
  open(state: PadState, options: Partial<SyncOptions> = {}): void {
    if (this.reportTimer) this.report()
    this.loop.stop()
    this.loop.attempt = undefined
    this.state = state
    this.options = { ...DEFAULTS, ...options }
    this.editCount = 0
    this.waiting = []
  }

  /** Sends what an opened memo brought along from its cache. */
  sendLeftovers(): void {
    const { submittedCs } = this.state
    if (submittedCs) this.loop.sendOnce(this.requestFor(submittedCs, { upgradeMemo: false, retry: true }))
    else if (!isIdentity(this.state.composedChangeset) && !this.isBlankStart()) this.submitPendingChanges()
  }

  /** Takes in what the user did. Answers false while there is nothing worth a first save. */
  record(changeset: string): boolean {
    this.state = recordEdit(this.state, changeset)
    if (this.isBlankStart()) {
      console.log('只有空白符，先不提交')
      return false
    }
    this.editCount++
    this.reportIn(REPORT_DELAY)
    this.loop.resume()
    return true
  }

  /** Takes what the server says, in the order of its revisions. */
  receive(message: ServerMessage): void {
    const { padId } = this.state
    const isOfAnother = message.padId && padId && message.padId !== padId
    // Nobody else can write into a memo that was never saved.
    if (isOfAnother || (message.changeset && !isOnServer(this.state))) return
    this.waiting.push(message)
    for (let next = this.nextInOrder(); next; next = this.nextInOrder()) this.take(next)
    // The server answers a save with everything that this page has missed.
    if (this.waiting.length) this.reportIn(REPORT_DELAY)
    this.loop.resume()
  }

  /** Sends the change in flight again, unless that is going on anyway. */
  resume(): void {
    this.loop.resume()
  }

  /** Reports and sends at once what waits for its time. */
  flush(): void {
    if (this.reportTimer) this.submitPendingChanges()
  }

  private submitPendingChanges() {
    const { state, options } = this
    const hasNews =
      !isIdentity(state.composedChangeset) || (this.waiting.length > 0 && this.outside.mayWrite())
    if (!hasNews || state.submittedCs || options.manualSave) {
      this.report()
      return
    }
    const { upgradeMemo } = options
    const request = this.requestFor(state.composedChangeset, { upgradeMemo, retry: false })
    options.upgradeMemo = false
    this.state = submitPending(state)
    this.loop.attempt = request
    this.report()
    this.loop.start(request)
  }

  private requestFor(changeset: string, rest: { upgradeMemo: boolean; retry: boolean }): SaveRequest {
    const { globalApool, baseRev, padId, uniqueId } = this.state
    const wire = prepareForWire(changeset, globalApool)
    return {
      userChange: { type: 'user_change', ...wire, baseRev, padId, uniqueId, retry: rest.retry },
      upgradeMemo: rest.upgradeMemo,
    }
  }

  private reportIn(delay: number) {
    this.reportTimer ??= setTimeout(() => this.submitPendingChanges(), delay)
  }

  private report() {
    clearTimeout(this.reportTimer)
    this.reportTimer = undefined
    this.lastReport = Date.now()
    this.outside.cacheMemoState()
  }

  /** A memo that the server doesn't know is not worth a save while it holds nothing but blanks. */
  private isBlankStart(): boolean {
    const { submittedCs, composedChangeset, globalApool } = this.state
    const isFirstSave = !submittedCs && !isOnServer(this.state) && this.editCount === 0
    if (!isFirstSave && !this.options.upgradeMemo) return false
    if (unpack(composedChangeset).bank.trim()) return false
    return !Object.values(globalApool.numToAttrib).some(([name]) => TABLE_ATTRIBUTES.includes(name))
  }

  private learnIds({ id, padId }: SaveAnswer) {
    this.state = { ...this.state, id: id || this.state.id, padId: this.state.padId || padId || '' }
  }

  private nextInOrder(): ServerMessage | undefined {
    const { baseRev, countsRevisions } = this.state
    this.waiting = this.waiting
      .filter(message => (this.isAnswer(message) ? this.isForFlight(message) : message.newRev > baseRev))
      .sort((a, b) => a.newRev - b.newRev)
    const isNext = this.waiting.length && (!countsRevisions || this.waiting[0].newRev <= baseRev + 1)
    return isNext ? this.waiting.shift() : undefined
  }

  private isAnswer({ changeset, uniqueId }: ServerMessage): boolean {
    return !changeset || (Boolean(this.state.submittedCs) && uniqueId === this.state.uniqueId)
  }

  private isForFlight({ newRev, uniqueId }: ServerMessage): boolean {
    const { submittedCs, baseRev } = this.state
    return Boolean(submittedCs) && newRev >= baseRev && (!uniqueId || uniqueId === this.state.uniqueId)
  }

  private take(message: ServerMessage) {
    if (this.isAnswer(message)) this.applyCommitAck(message)
    else this.applyRemoteChangeset(message)
  }

  private applyCommitAck({ newRev, padId }: ServerMessage) {
    this.state = acknowledge(this.state, newRev, padId)
    this.loop.stop()
    clearTimeout(this.reportTimer)
    this.reportTimer = undefined
    this.reportIn(Math.max(0, this.lastReport + REPORT_DELAY - Date.now()))
  }

  private applyRemoteChangeset({ changeset, apool, newRev }: ServerMessage) {
    const { globalApool } = this.state
    const remote = checked(changeset!)
    const merged = mergeRemote(
      this.state,
      apool ? moveToPool(remote, new AttributePool(apool), globalApool) : remote,
      newRev,
    )
    this.state = merged.state
    this.outside.show(merged.shown, globalApool)
  }
}

const TABLE_ATTRIBUTES = ['table-col', 'table-cell-line']
