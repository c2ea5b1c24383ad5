import type { Editor } from '@tiptap/core'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { Awareness } from 'y-protocols/awareness'
import type * as Y from 'yjs'

/**
 * The awareness of a Y.Doc: who is present, and where their carets are. All connections of the Y.Doc share it: a new
 * Awareness would start its clock at 0, and the others would ignore its states until that has caught up.
 */
export function awarenessOf(yDoc: Y.Doc): Awareness {
  const awareness = keptFor(yDoc, awarenesses, () => new DocumentAwareness(yDoc))
  awareness.restoreState()
  return awareness
}

/** The awareness states of everybody present, by client id. */
export function awarenessStatesOf(yDoc: Y.Doc): Awareness['states'] {
  return awarenesses.get(yDoc)?.getStates() ?? new Map()
}

/** Records the local id of the memo that the Y.Doc holds. The first one stays. */
export function recordLocalId(yDoc: Y.Doc, localId: string) {
  keptFor(yDoc, localIds, () => localId)
}

export function localIdOf(yDoc: Y.Doc): string | undefined {
  return localIds.get(yDoc)
}

/** The Y.Doc that an editor is bound to; nothing without a collaboration binding. */
export function getEditorSharedDoc({ state }: Editor): Y.Doc | undefined {
  return ySyncPluginKey.getState(state)?.doc
}

const awarenesses = new WeakMap<Y.Doc, DocumentAwareness>()
const localIds = new WeakMap<Y.Doc, string>()

function keptFor<Kept>(yDoc: Y.Doc, all: WeakMap<Y.Doc, Kept>, create: () => Kept): Kept {
  const kept = all.get(yDoc) ?? create()
  all.set(yDoc, kept)
  return kept
}

class DocumentAwareness extends Awareness {
  private last: Record<string, unknown> = {}

  constructor(yDoc: Y.Doc) {
    super(yDoc)
    yDoc.on('destroy', () => super.destroy())
  }

  override setLocalState(state: Record<string, unknown> | null) {
    if (state) this.last = state
    super.setLocalState(state)
  }

  /** Sets the local state again after a closed connection removed it. */
  restoreState() {
    if (!this.getLocalState()) this.setLocalState(this.last)
  }

  // Each provider destroys the awareness it was given, but this one outlives them.
  override destroy() {}
}
