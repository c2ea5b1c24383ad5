import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import { createEmitter } from '../../../common/createEmitter.ts'

interface Remembered {
  docLocalId: string
  cardId: string
}

interface Schema extends DBSchema {
  cards: { key: [string, string]; value: Remembered }
}

const additions = createEmitter()
let opened: Promise<IDBPDatabase<Schema>> | undefined

function database() {
  opened ??= openDB<Schema>('orvik-recording-cards', 1, {
    upgrade: created => void created.createObjectStore('cards', { keyPath: ['docLocalId', 'cardId'] }),
  })
  return opened
}

/**
 * The cards that this device has begun to record and whose end the server may not know yet. IndexedDB keeps them when the
 * browser is killed; the latest writes to local storage are lost then.
 */
export const rememberedCards = {
  async remember(docLocalId: string, cardId: string) {
    await guarded(async () => void (await (await database()).put('cards', { docLocalId, cardId })))
    additions.emit()
  },
  /** Calls back whenever a card is added, until the returned function is called. */
  subscribe: additions.subscribe,
  async forget(docLocalId: string, cardId: string) {
    await guarded(async () => (await database()).delete('cards', [docLocalId, cardId]))
  },
  async list(docLocalId: string): Promise<string[]> {
    const all = await guarded(async () => (await database()).getAll('cards'))
    return (all ?? []).filter(card => card.docLocalId === docLocalId).map(({ cardId }) => cardId)
  },
}

async function guarded<Result>(act: () => Promise<Result>): Promise<Result | undefined> {
  try {
    return await act()
  } catch (error) {
    console.warn('[AIMeetingNote] IndexedDB', error)
    return undefined
  }
}
