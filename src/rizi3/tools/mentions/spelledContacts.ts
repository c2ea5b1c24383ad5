import { retryImport } from '../../shell/retryImport.ts'
import {
  type Contact,
  getContacts,
  type SearchInfo,
  subscribeContacts,
} from '../../shell/services/contacts.ts'
import { loadWithTools } from '../../ui/onDemand.ts'

/** How many names are spelled before the page gets a chance to draw. */
const BATCH = 250

const spelled = new Map<string, SearchInfo>()
let people: readonly Contact[] = []
const listeners = new Set<() => void>()

/** The contacts, each Chinese name with its pinyin as soon as that is known. */
export function getSpelledContacts(): readonly Contact[] {
  return people
}

/** Spells the names that the host didn't, and calls the listener when people can be found by more than before. */
export function followSpelledContacts(listener: () => void): () => void {
  listeners.add(listener)
  if (listeners.size === 1) {
    void spellContacts()
    unsubscribe = subscribeContacts(() => void spellContacts())
  }
  return () => {
    listeners.delete(listener)
    if (!listeners.size) unsubscribe()
  }
}

let unsubscribe = () => {}

// The first "@" would find no Chinese name until pinyin-pro has loaded.
loadWithTools(spellContacts)

async function spellContacts() {
  const contacts = getContacts()
  const isCurrent = () => contacts === getContacts()
  publish(contacts)
  const unspelled = contacts.filter(
    ({ label, searchInfo }) => !searchInfo && !spelled.has(label) && /\p{Script=Han}/u.test(label),
  )
  if (!unspelled.length) return
  const { pinyin } = await retryImport(() => import('pinyin-pro'))
  for (let start = 0; start < unspelled.length && isCurrent(); start += BATCH) {
    for (const { label } of unspelled.slice(start, start + BATCH))
      spelled.set(
        label,
        spell(label, pinyin(label, { toneType: 'none', type: 'array', surname: 'head', v: true })),
      )
    await new Promise(done => setTimeout(done))
  }
  if (isCurrent()) publish(contacts)
}

function publish(contacts: readonly Contact[]) {
  people = contacts.map(person => {
    const searchInfo = person.searchInfo ?? spelled.get(person.label)
    return searchInfo ? { ...person, searchInfo } : person
  })
  for (const listener of listeners) listener()
}

/** `syllables` has one entry for each character of the name. */
export function spell(name: string, syllables: readonly string[]): SearchInfo {
  const parts = syllables.map(syllable => syllable.trim())
  const initials = parts.map(part => part.charAt(0)).join('')
  return {
    name,
    nameCompleteSpelling: parts.join(''),
    namePinyinLocationString: parts.flatMap((part, at) => Array.from(part, () => at)).join(),
    nameinitialString: initials,
    // Some put the family name last.
    nameReverseInitialString: initials.slice(1) + initials.charAt(0),
  }
}
