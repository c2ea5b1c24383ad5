import type { FieldImplementation } from '../../core/index.ts'

/** Somebody whom a person cell can name. */
export interface GridPerson {
  id: string
  name: string
  avatarUrl?: string
  color?: string
}

interface PersonFieldOptions {
  load(): Promise<readonly GridPerson[]>
  /** Called when the pointer rests on a person's chip; gives what ends the hover. */
  hover?(person: GridPerson, rect: DOMRect): () => void
}

export type PersonField = FieldImplementation & Pick<PersonFieldOptions, 'hover'>

/** How cells that hold user ids are read: by the names of the host's contacts. */
export function createPersonField({ load, hover }: PersonFieldOptions): PersonField {
  return {
    hover,
    refs: { load, redrawOnLoad: true },
    toText(value, _field, refs) {
      const ids = Array.isArray(value) ? value : [value]
      return ids.map(id => nameIn(refs as readonly GridPerson[], String(id))).join(', ')
    },
  }
}

/** Whoever left the organisation is in no contact list: their id still tells them apart. */
const nameIn = (persons: readonly GridPerson[], id: string) =>
  persons.find(person => person.id === id)?.name ?? id
