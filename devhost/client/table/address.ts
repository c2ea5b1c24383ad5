import { type Person, people } from '../../people.ts'

/** Who has which table open. All of it stands in the address, so that a link is enough to be there. */
export interface TableAddress {
  tableId: string
  writers: readonly Person[]
}

/** Reads `#table/NAME/PERSON,PERSON`. What is missing at its end has a usual value: a table with all kinds of columns. */
export function readTableAddress(hash: string): TableAddress {
  const [, tableId, writers = ''] = hash.slice(1).split('/').map(decodeURIComponent)
  const named = writers.split(',').flatMap(id => people.find(person => person.key === id) ?? [])
  return { tableId: tableId || 'sample plans', writers: named.length ? named : [people[2]] }
}

export function writeTableAddress({ tableId, writers }: TableAddress): string {
  return `#table/${encodeURIComponent(tableId)}/${writers.map(person => person.key).join()}`
}
