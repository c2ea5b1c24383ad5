import { guest, type Person, people } from '../people.ts'

/** The hosts that can stand around a memo. */
export const VIEWS = {
  web: 'Web',
  shadow: 'Web, in a shadow root',
  Android: 'Android app',
  iPhone: 'iPhone app',
  iPad: 'iPad app',
}

export const LANGUAGES = { en: 'English', zh: '中文', ja: '日本語' }

/** The memo of an address that names none. */
const FIRST_MEMO = 'sample'

/** Whether a memo begins with one of every block and mark. */
export const isSampleMemo = (memo: string) => memo.startsWith(FIRST_MEMO)

export const newSampleMemo = () => `${FIRST_MEMO}-${Date.now().toString(36)}`

/** Who has which memo open, and where. All of it stands in the address, so that a link is enough to be there. */
export interface MemoAddress {
  memo: string
  view: keyof typeof VIEWS
  writers: readonly Person[]
  language: keyof typeof LANGUAGES
  /** The place in the memo that a link leads to. */
  anchor?: string
}

/** Reads `#memo/NAME/VIEW/PERSON,PERSON/LANGUAGE/ANCHOR`. What is missing at its end has a usual value. */
export function readMemoAddress(hash: string): MemoAddress {
  const [, memo, view, writers = '', language, anchor] = hash.slice(1).split('/').map(decodeURIComponent)
  const known = [...people, guest]
  const named = writers.split(',').flatMap(id => known.find(person => person.key === id) ?? [])
  return {
    memo: memo || FIRST_MEMO,
    view: view in VIEWS ? (view as MemoAddress['view']) : 'web',
    writers: named.length ? named : [people[2]],
    language: language in LANGUAGES ? (language as MemoAddress['language']) : 'en',
    anchor,
  }
}

export function writeMemoAddress({ memo, view, writers, language, anchor }: MemoAddress): string {
  const names = writers.map(person => person.key).join()
  return `#${['memo', encodeURIComponent(memo), view, names, language, ...(anchor ? [anchor] : [])].join('/')}`
}
