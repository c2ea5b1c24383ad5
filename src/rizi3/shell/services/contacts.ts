import { hostBus } from '../bus/hostBus.ts'

/** Somebody who can be mentioned. */
export interface Contact {
  id: string
  label: string
  avatar: string
}

declare module '../bus/hostEvents.ts' {
  interface Asked {
    'editor.request.contacts': {
      question: Record<string, never>
      reply: { data?: { list?: { userId?: string; fullName?: string; headImgThumbnailUrl?: string }[] } }
    }
  }
}

let contacts: readonly Contact[] = []
const listeners = new Set<() => void>()

export const getContacts = (): readonly Contact[] => contacts

/** Calls the listener after each change of the list, until the returned function is called. */
export function subscribeContacts(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function setContacts(list: readonly Contact[]): void {
  contacts = list
  for (const listener of listeners) listener()
}

/** Takes over the contacts of the native app. */
export async function requestContacts(): Promise<void> {
  try {
    const reply = await hostBus.emitAsync('editor.request.contacts', {})
    const list = (reply.data?.list ?? []).flatMap(({ userId, fullName, headImgThumbnailUrl = '' }) =>
      userId ? [{ id: userId, label: fullName || userId, avatar: headImgThumbnailUrl }] : [],
    )
    if (list.length) setContacts(list)
    else console.warn('[contacts] The app gave none', reply)
  } catch (error) {
    console.warn('[contacts] The app was not asked', error)
  }
}
