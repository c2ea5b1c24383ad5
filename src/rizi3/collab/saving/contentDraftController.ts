import type { HocuspocusProvider } from '@hocuspocus/provider'
import * as Y from 'yjs'
import { bytesToBase64 } from '../../../common/base64.ts'
import { whenIdle } from '../../../common/whenIdle.ts'
import { leafText } from '../../editing/content/leafText.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getLiveEditor, useEditorStore } from '../../shell/editorStore.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.content.changed': ContentChangedEvent
  }
}

/** A memo's content, for the host's own copy. */
export interface ContentChangedEvent {
  /** The whole shared document. */
  memoContentVo: { stateBase64: string }
  summary: string
  localId: string
  /** The collaboration server has not acknowledged all of it. */
  isDraft: boolean
  draftReason: string | null
  /** Somebody edited here since the last report. */
  contentChanged: boolean
  /** The server's id of the memo, once it has one. */
  docId?: string
}

/** How long after the last edit the host gets the content. */
export const DRAFT_DELAY = 1000

const UNSYNCED = 'unsynced changes'
const SUMMARY_LENGTH = 200

/** Tells the host the content of one memo, a while after edits stop and once more when the server has them. */
export class ContentDraftController {
  readonly localId: string
  private boundYDoc: Y.Doc | null = null
  private isConnected = false
  private cancelReport = () => {}
  private localEditPending = false
  private hasUnsyncedChanges = false
  private lastEmitted: { stateBase64: string; isDraft: boolean; draftReason: string | null } | null = null
  /** The document as last encoded; null once it changed. Encoding all of it takes too long to do it for nothing. */
  private encodedState: string | null = null
  private lastSummary = ''

  constructor(localId: string) {
    this.localId = localId
  }

  attach(yDoc: Y.Doc, provider: HocuspocusProvider | null) {
    this.stopListening()
    if (yDoc !== this.boundYDoc) this.encodedState = null
    this.boundYDoc = yDoc
    this.isConnected = provider !== null
    yDoc.on('update', this.forgetEncodedState)
    if (this.localEditPending) this.scheduleReport()
  }

  /** The document stays bound: the next connection may be for the same one. */
  detach() {
    this.cancelReport()
  }

  dispose() {
    this.cancelReport()
    this.stopListening()
    this.boundYDoc = null
    this.localEditPending = false
    this.hasUnsyncedChanges = false
    this.lastEmitted = null
  }

  onLocalUserEdit() {
    const { compatBlocked, editor } = useEditorStore.getState()
    if (compatBlocked || editor?.isEditable === false) return
    this.localEditPending = true
    if (!this.isConnected) this.hasUnsyncedChanges = true
    this.scheduleReport()
  }

  onUnsyncedChanges(number: number) {
    if (useEditorStore.getState().compatBlocked) return this.cancelReport()
    this.hasUnsyncedChanges = number > 0
    if (this.localEditPending || (number === 0 && this.lastEmitted?.isDraft)) this.scheduleReport()
  }

  /** Sends what is still due, while the document is attached: also edits that the server has, but not the host's copy. */
  flushBeforeDestroy() {
    if (!this.boundYDoc || useEditorStore.getState().compatBlocked) return
    if (!this.localEditPending && !this.hasPendingLocalDraft()) return
    try {
      this.emitDraftToHost(this.encodeState(this.boundYDoc))
    } catch (error) {
      console.warn('[content] flushBeforeDestroy failed', error)
    }
  }

  /** Whether there is content that neither the server has acknowledged nor the host knows to be safe. */
  hasPendingLocalDraft(): boolean {
    return this.shouldPushDraftToHost() && (this.localEditPending || this.lastEmitted?.isDraft === true)
  }

  private shouldPushDraftToHost(): boolean {
    return this.hasUnsyncedChanges
  }

  private scheduleReport() {
    this.cancelReport()
    const report = () => {
      if (!this.boundYDoc || useEditorStore.getState().compatBlocked) return
      this.emitDraftToHost(this.encodeState(this.boundYDoc))
    }
    const timer = setTimeout(() => {
      this.cancelReport = whenIdle(report)
    }, DRAFT_DELAY)
    this.cancelReport = () => clearTimeout(timer)
  }

  private emitDraftToHost(stateBase64: string) {
    const { hostProps, documentId } = useEditorStore.getState()
    if (this.localId && hostProps?.docLocalId && hostProps.docLocalId !== this.localId) {
      console.warn('[content] 丢弃跨文档 stale draft emit', {
        controllerLocalId: this.localId,
        currentDocLocalId: hostProps.docLocalId,
      })
      return
    }
    const isDraft = this.shouldPushDraftToHost()
    const report = { stateBase64, isDraft, draftReason: isDraft ? UNSYNCED : null }
    const last = this.lastEmitted
    const isKnown =
      (stateBase64 === hostProps?.stateBase64 || stateBase64 === last?.stateBase64) &&
      (!last || last.isDraft === isDraft)
    const contentChanged = this.localEditPending
    this.localEditPending = false
    this.lastEmitted = report
    if (isKnown) return

    hostBus.emit('editor.content.changed', {
      memoContentVo: { stateBase64 },
      summary: this.summarise(),
      localId: this.localId,
      isDraft,
      draftReason: report.draftReason,
      contentChanged,
      ...(documentId ? { docId: documentId } : {}),
    })
    useEditorStore.setState({ isDraft, currentStateBase64: stateBase64 })
  }

  private encodeState(yDoc: Y.Doc): string {
    this.encodedState ??= bytesToBase64(Y.encodeStateAsUpdate(yDoc))
    return this.encodedState
  }

  private readonly forgetEncodedState = () => {
    this.encodedState = null
  }

  private stopListening() {
    this.boundYDoc?.off('update', this.forgetEncodedState)
  }

  /** The memo's first words, as they were last seen when the editor is gone. */
  private summarise(): string {
    const doc = getLiveEditor(this.boundYDoc ?? undefined)?.editor.state.doc
    const end = Math.min(doc?.content.size ?? 0, SUMMARY_LENGTH * 2)
    if (doc) this.lastSummary = doc.textBetween(0, end, ' ', leafText).trim()
    // A strict reader of JSON refuses the whole message for half an emoji.
    return this.lastSummary.slice(0, SUMMARY_LENGTH).replace(/\p{Surrogate}/gu, '')
  }
}
