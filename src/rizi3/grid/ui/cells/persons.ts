import { ensureFieldRefs, fieldRefs, getRuntime } from '../../core/index.ts'
import type { GridPerson, PersonField } from './personField.ts'

/** Whoever can be chosen in person cells, as far as the list is loaded. */
export const listPersons = () => fieldRefs('USER') as readonly GridPerson[]

export const getPerson = (id: string) => listPersons().find(person => person.id === id)

export const loadPersons = () => ensureFieldRefs('USER')

/** A stored value as a list of ids. Readers accept a single one too. */
export function toTextList(value: unknown): string[] {
  if (value === null || value === undefined || value === '') return []
  return (Array.isArray(value) ? value : [value]).map(String)
}

let endHover: (() => void) | undefined

/** Ends the hover of the person under the pointer. */
export function endPersonHover(): void {
  endHover?.()
  endHover = undefined
}

/** Tells the host that the pointer rests on a person. */
export function beginPersonHover(person: GridPerson, rect: DOMRect): void {
  endPersonHover()
  const { hover } = (getRuntime().fields?.USER ?? {}) as Partial<PersonField>
  endHover = hover?.(person, rect)
}
