import type { HocuspocusProvider } from '@hocuspocus/provider'
import type * as Y from 'yjs'
import { beforeLeaving } from '../../editing/focus/beforeLeaving.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { mayEditNow } from '../../shell/editRight.ts'
import { type ConnectionEvent, connectionManager } from '../connection/webSocketConnectionManager.ts'
import { ContentDraftController } from './contentDraftController.ts'
import { SaveStateController } from './saveStateController.ts'

interface ConnectionEvents {
  subscribe(listener: (event: ConnectionEvent) => void): () => void
}

interface Reports {
  localId: string
  yDoc: Y.Doc
  draft: ContentDraftController
  saveState: SaveStateController
}

/** Keeps the reports of content and save state on the memo that is open. */
export class DocumentAttachManager {
  private current: Reports | null = null
  private isViewOnly = () => false
  private initialized = false

  /** Follows the connections of the page. Only the first call counts. */
  init(source: ConnectionEvents, options: { isViewOnly(): boolean }) {
    if (this.initialized) return
    this.initialized = true
    this.isViewOnly = options.isViewOnly
    source.subscribe(event => this.handleWsEvent(event))
  }

  /** Moves the reports to a document. Without a provider nothing ever acknowledges its edits. */
  attach(localId: string, yDoc: Y.Doc, provider: HocuspocusProvider | null) {
    if (!this.reportsOf(localId, yDoc)) {
      this.current?.draft.dispose()
      this.current?.saveState.dispose()
      const draft = new ContentDraftController(localId)
      const saveState = new SaveStateController(localId, () => draft.onLocalUserEdit(), this.isViewOnly)
      this.current = { localId, yDoc, draft, saveState }
    }
    this.current!.draft.attach(yDoc, provider)
    this.current!.saveState.attach(yDoc)
  }

  /** Ends the reports of a document that has no connection, whose end would do it. Sends what is still due. */
  leave(localId: string) {
    this.handleWsEvent({ type: 'beforeDestroy', localId })
    this.handleWsEvent({ type: 'detached', localId, yDoc: null })
  }

  /** Tells of an edit that can't be undone, as in a meeting's notes: by itself it looks like a repair. */
  noteEdit() {
    this.current?.draft.onLocalUserEdit()
  }

  /** Sends the host at once what it doesn't know yet. */
  flush() {
    this.current?.draft.flushBeforeDestroy()
  }

  /** To be called whenever the person may have lost the right to edit. */
  syncViewOnly() {
    this.current?.saveState.syncViewOnly()
  }

  /** Whether the document holds edits that only this page knows; undefined when it isn't attached. */
  hasPendingLocalDraft(localId: string, yDoc: Y.Doc): boolean | undefined {
    return this.reportsOf(localId, yDoc)?.draft.hasPendingLocalDraft()
  }

  private reportsOf(localId: string, yDoc = this.current?.yDoc): Reports | null {
    const { current } = this
    return current?.localId === localId && current.yDoc === yDoc ? current : null
  }

  private handleWsEvent(event: ConnectionEvent) {
    const { draft, saveState } = this.reportsOf(event.localId) ?? {}
    switch (event.type) {
      case 'document:attached':
        return this.attach(event.localId, event.yDoc, event.provider)
      case 'unsyncedChanges':
        draft?.onUnsyncedChanges(event.number)
        return saveState?.onUnsyncedChanges(event.number)
      case 'beforeDestroy':
        return draft?.flushBeforeDestroy()
      case 'detached':
        draft?.detach()
        return saveState?.detach()
    }
  }
}

/** The page's only one. */
export const documentAttachManager = new DocumentAttachManager()

/** Starts the reports for every memo that the page opens. */
export function startSaveReports() {
  documentAttachManager.init(connectionManager, { isViewOnly: () => !mayEditNow() })
  useEditorStore.subscribe(() => documentAttachManager.syncViewOnly())
  // A phone may end a hidden page without another word.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) documentAttachManager.flush()
  })
  // Captured, because the connection ends with the same event.
  window.addEventListener('pagehide', () => beforeLeaving.emit('page ends'), { capture: true })
}
