import type * as Y from 'yjs'
import { isLocalUserChange } from '../../editing/yjs/isLocalUserChange.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { connectionManager } from '../connection/webSocketConnectionManager.ts'
import { deriveWsStatus, type SaveStatusEvent } from '../connection/wsStatus.ts'
import { classifyChange, holdsUserContent } from './userChanges.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.user.edited': { localId: string }
  }
}

/** How long after the server's acknowledgement "saved" is shown, so that it doesn't flicker while somebody types. */
export const SAVED_DELAY = 500
/** How long "saving" is shown without an acknowledgement. */
export const SAVING_TIMEOUT = 15_000

let lastSequence = 0

/** Tells the host whether the edits of one memo are being saved, or are saved. */
export class SaveStateController {
  readonly localId: string
  private readonly onLocalUserEdit: () => void
  private readonly isViewOnly: () => boolean
  private boundYDoc: Y.Doc | null = null
  private pendingLocalEdit = false
  private savingShown = false
  private justSaved = false
  private hasUserContent = false
  private saveStateSeq = 0
  private savedTimer: ReturnType<typeof setTimeout> | undefined
  private savingTimeoutTimer: ReturnType<typeof setTimeout> | undefined

  constructor(localId: string, onLocalUserEdit: () => void, isViewOnly = () => false) {
    this.localId = localId
    this.onLocalUserEdit = onLocalUserEdit
    this.isViewOnly = isViewOnly
  }

  attach(yDoc: Y.Doc) {
    this.unbindYDoc()
    this.boundYDoc = yDoc
    this.hasUserContent ||= holdsUserContent(yDoc)
    this.saveStateSeq = ++lastSequence
    yDoc.on('update', this.onUpdate)
    // The acknowledgement came just before the connection was renewed.
    if (!this.pendingLocalEdit) this.scheduleSaved()
  }

  /** The document stays bound: the next connection may be for the same one. */
  detach() {
    this.unbindYDoc()
    clearTimeout(this.savedTimer)
  }

  dispose() {
    this.detach()
    clearTimeout(this.savingTimeoutTimer)
    this.boundYDoc = null
    this.pendingLocalEdit = false
    if (this.savingShown || this.justSaved) this.show('idle')
  }

  onUnsyncedChanges(number: number) {
    if (number > 0 || !this.pendingLocalEdit) return
    this.pendingLocalEdit = false
    clearTimeout(this.savingTimeoutTimer)
    if (this.savingShown) this.scheduleSaved()
    else this.report()
  }

  /** To be called whenever the person may have lost the right to edit. */
  syncViewOnly() {
    if (!(this.pendingLocalEdit || this.savingShown) || !this.isViewOnly()) return
    this.pendingLocalEdit = false
    clearTimeout(this.savedTimer)
    clearTimeout(this.savingTimeoutTimer)
    this.savingShown = false
    this.report()
  }

  private readonly onUpdate = (_update: Uint8Array, _origin: unknown, yDoc: Y.Doc, change: Y.Transaction) => {
    this.hasUserContent ||= holdsUserContent(yDoc)
    if (!this.hasUserContent || !isLocalUserChange(change) || this.isViewOnly()) return
    const kind = classifyChange(change)
    if (kind === 'none') return
    if (kind === 'content') hostBus.emit('editor.user.edited', { localId: this.localId })
    this.onLocalUserEdit()
    this.pendingLocalEdit = true
    clearTimeout(this.savedTimer)
    this.restartSavingTimeout()
    if (!this.savingShown) this.show('saving')
  }

  private scheduleSaved() {
    if (!this.savingShown) return
    clearTimeout(this.savedTimer)
    this.savedTimer = setTimeout(() => {
      if (this.savingShown && !this.pendingLocalEdit) this.show('saved')
    }, SAVED_DELAY)
  }

  private restartSavingTimeout() {
    clearTimeout(this.savingTimeoutTimer)
    this.savingTimeoutTimer = setTimeout(() => {
      if (!this.savingShown || !this.pendingLocalEdit) return
      this.show('idle')
      console.warn('[SaveStateController] 「保存中」超时未收到 ACK，展示态降级为 idle', {
        localId: this.localId,
        timeoutMs: SAVING_TIMEOUT,
      })
    }, SAVING_TIMEOUT)
  }

  private show(state: SaveStatusEvent['saveState']) {
    this.savingShown = state === 'saving'
    this.justSaved = state === 'saved'
    this.report()
  }

  private report() {
    this.saveStateSeq = ++lastSequence
    const snapshot = connectionManager.getStateSnapshot()
    // The page may have gone on to another memo, whose connection says nothing about this one.
    const own = snapshot.localId === this.localId ? snapshot : null
    hostBus.emit('editor.ws.status', {
      status: deriveWsStatus(own ?? {}),
      localId: this.localId,
      isSynced: own?.isSynced ?? null,
      error: own?.error ?? null,
      saveState: this.savingShown ? 'saving' : this.justSaved ? 'saved' : 'idle',
      hasPendingLocalEdit: this.pendingLocalEdit,
      saveStateSeq: this.saveStateSeq,
    })
  }

  private unbindYDoc() {
    this.boundYDoc?.off('update', this.onUpdate)
  }
}
