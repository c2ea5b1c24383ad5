import { Awareness } from 'y-protocols/awareness'
import type * as Y from 'yjs'

/**
 * Who is present in a shared document, and where. Hand it to every connection of the document: to everybody else,
 * a person who comes back with a new one is gone until its count of changes has caught up with the old one.
 */
export function presenceIn(document: Y.Doc): Awareness {
  const presence = keptFor(document, presences, () => new DocumentPresence(document))
  presence.comeBack()
  return presence
}

/** What everybody who is present in a shared document tells of themselves, by client. */
export function peopleIn(document: Y.Doc): Awareness['states'] {
  return presences.get(document)?.getStates() ?? new Map()
}

/** The local id of the memo that a shared document stands for. The first one stays. */
export function recordLocalId(document: Y.Doc, localId: string) {
  keptFor(document, localIds, () => localId)
}

export function localIdOf(document: Y.Doc): string | undefined {
  return localIds.get(document)
}

const presences = new WeakMap<Y.Doc, DocumentPresence>()
const localIds = new WeakMap<Y.Doc, string>()

function keptFor<Kept>(document: Y.Doc, all: WeakMap<Y.Doc, Kept>, create: () => Kept): Kept {
  const kept = all.get(document) ?? create()
  all.set(document, kept)
  return kept
}

class DocumentPresence extends Awareness {
  private last: Record<string, unknown> = {}

  constructor(document: Y.Doc) {
    super(document)
    document.on('destroy', () => super.destroy())
  }

  override setLocalState(state: Record<string, unknown> | null) {
    if (state) this.last = state
    super.setLocalState(state)
  }

  /** Shows this person again after a connection ended and took them out. */
  comeBack() {
    if (!this.getLocalState()) this.setLocalState(this.last)
  }

  // Each connection ends its awareness with itself.
  override destroy() {}
}
