import type { HocuspocusProvider } from '@hocuspocus/provider'
import type * as Y from 'yjs'
import { useEditorStore } from '../../shell/editorStore.ts'
import { mayEditNow } from '../../shell/editRight.ts'
import { type ConnectionEvent, connectionManager } from '../connection/webSocketConnectionManager.ts'
import { ContentDraftController } from './contentDraftController.ts'
import { SaveStateController } from './saveStateController.ts'

interface ConnectionEvents {
  subscribe(listener: (event: ConnectionEvent) => void): () => void
}

/** Keeps the reports of content and save state on the memo that is open. */
export class DocumentAttachManager {
  private readonly controllers = new Map<string, ContentDraftController>()
  private readonly saveStateControllers = new Map<string, SaveStateController>()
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
    const draft = this.controllers.get(localId)
    const saveState = this.saveStateControllers.get(localId)
    dropOthers(this.controllers, draft?.isBoundTo(yDoc) ? draft : undefined)
    dropOthers(this.saveStateControllers, saveState?.isBoundTo(yDoc) ? saveState : undefined)

    if (!this.controllers.has(localId)) this.controllers.set(localId, new ContentDraftController(localId))
    if (!this.saveStateControllers.has(localId)) {
      const onEdit = () => this.controllers.get(localId)?.onLocalUserEdit()
      this.saveStateControllers.set(localId, new SaveStateController(localId, onEdit, this.isViewOnly))
    }
    this.controllers.get(localId)!.attach(yDoc, provider)
    this.saveStateControllers.get(localId)!.attach(yDoc)
  }

  /** Ends the reports of a document that has no connection, whose end would do it. Sends what is still due. */
  leave(localId: string) {
    this.handleWsEvent({ type: 'beforeDestroy', localId })
    this.handleWsEvent({ type: 'detached', localId, yDoc: null })
  }

  /** Sends the host at once what it doesn't know yet and the server has not acknowledged. */
  flush() {
    for (const controller of this.controllers.values()) controller.flushBeforeDestroy()
  }

  /** To be called whenever the person may have lost the right to edit. */
  syncViewOnly() {
    for (const controller of this.saveStateControllers.values()) controller.syncViewOnly()
  }

  /** Whether the document holds edits that only this page knows; undefined when it isn't attached. */
  hasPendingLocalDraft(localId: string, yDoc: Y.Doc): boolean | undefined {
    const controller = this.controllers.get(localId)
    return controller?.isBoundTo(yDoc) ? controller.hasPendingLocalDraft() : undefined
  }

  private handleWsEvent(event: ConnectionEvent) {
    const draft = this.controllers.get(event.localId)
    const saveState = this.saveStateControllers.get(event.localId)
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
}

function dropOthers<Controller extends { dispose(): void }>(
  controllers: Map<string, Controller>,
  kept: Controller | undefined,
) {
  for (const [localId, controller] of controllers) {
    if (controller === kept) continue
    controllers.delete(localId)
    controller.dispose()
  }
}
