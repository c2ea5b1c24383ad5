import { type DBSchema, type IDBPDatabase, type IDBPObjectStore, openDB } from 'idb'
import { createEmitter } from '../../../common/createEmitter.ts'

export interface RememberedCard {
  docLocalId: string
  cardId: string
  /** When the user stopped the recording. */
  endedAt?: number
}

interface Schema extends DBSchema {
  cards: { key: [string, string]; value: RememberedCard }
}

type Cards = IDBPObjectStore<Schema, ['cards'], 'cards', 'readwrite'>

const additions = createEmitter()
let opened: Promise<IDBPDatabase<Schema>> | undefined

function database() {
  opened ??= openDB<Schema>('orvik-recording-cards', 1, {
    upgrade: created => void created.createObjectStore('cards', { keyPath: ['docLocalId', 'cardId'] }),
  })
  return opened
}

/**
 * Asks for one thing and commits in the same breath: WebKit would keep an uncommitted transaction of a page that is left,
 * and block the next page for ever.
 */
async function request<Result>(ask: (cards: Cards) => Promise<Result>): Promise<Result | undefined> {
  try {
    const transaction = (await database()).transaction('cards', 'readwrite')
    const answer = ask(transaction.store)
    transaction.commit()
    await transaction.done
    return await answer
  } catch (error) {
    console.warn('[AIMeetingNote] IndexedDB', error)
    return undefined
  }
}

/**
 * The cards that this device has begun to record and whose end the server may not know yet. IndexedDB keeps them when the
 * browser is killed; the latest writes to local storage are lost then.
 */
export const rememberedCards = {
  async remember(card: RememberedCard) {
    await request(cards => cards.put(card))
    additions.emit()
  },
  /** Calls back whenever a card is added, until the returned function is called. */
  subscribe: additions.subscribe,
  async forget(docLocalId: string, cardId: string) {
    await request(cards => cards.delete([docLocalId, cardId]))
  },
  async list(docLocalId: string): Promise<RememberedCard[]> {
    const all = await request(cards => cards.getAll())
    return (all ?? []).filter(card => card.docLocalId === docLocalId)
  },
}
