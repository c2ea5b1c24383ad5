import { createEmitter } from '../../../common/createEmitter.ts'
import { hostBus } from '../bus/hostBus.ts'

/** Somebody who can be mentioned. */
export interface Contact {
  id: string
  label: string
  avatar: string
  /** Goes before the label in the text of a mention. */
  name?: string
  searchInfo?: SearchInfo
}

/**
 * How a name and an alias are found by their pinyin. A complete spelling is the pinyin of all characters; its location
 * string names, for each of its letters, the character that it spells ("0,0,0,1,1" for 陈一).
 */
export interface SearchInfo {
  alias?: string
  aliasCompleteSpelling?: string
  aliasinitialString?: string
  aliasPinyinLocationString?: string
  aliasReverseInitialString?: string
  name?: string
  nameCompleteSpelling?: string
  nameinitialString?: string
  namePinyinLocationString?: string
  nameReverseInitialString?: string
  /** Larger is more recent. */
  updateTime?: number
}

declare module '../bus/hostEvents.ts' {
  interface Asked {
    'editor.request.contacts': {
      question: Record<string, never>
      reply: { data?: { list?: HostContact[] } }
    }
  }
}

interface HostContact {
  userId?: string
  fullName?: string
  headImgThumbnailUrl?: string
  searchInfo?: SearchInfo
}

let contacts: readonly Contact[] = []
const changes = createEmitter()

export const getContacts = (): readonly Contact[] => contacts

/** Calls the listener after each change of the list, until the returned function is called. */
export const subscribeContacts = changes.subscribe

export function setContacts(list: readonly Contact[]): void {
  contacts = list
  changes.emit()
}

/** Takes over the contacts of the host. */
export async function requestContacts(): Promise<void> {
  try {
    const reply = await hostBus.emitAsync('editor.request.contacts', {})
    const list = (reply.data?.list ?? []).flatMap(
      ({ userId, fullName, headImgThumbnailUrl: avatar, searchInfo }) =>
        userId
          ? [
              {
                id: userId,
                label: fullName || userId,
                avatar: avatar || '',
                // Without a name in it, nobody would find this person.
                ...((searchInfo?.name || searchInfo?.alias) && { searchInfo }),
              },
            ]
          : [],
    )
    if (list.length) setContacts(list)
    else console.warn('[contacts] The app gave none', reply)
  } catch (error) {
    console.warn('[contacts] The app was not asked', error)
  }
}
