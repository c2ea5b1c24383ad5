import { LOCAL_FIELD_PREFIX } from '../model/contract.ts'
import type { Call } from './operation.ts'

/** Whether the id that a page gave a new row or field stays: when it is free and can stand beside all others. */
export function keepsId({ state, manners }: Call, id: string): boolean {
  if (manners.mintsIds || state.owners.has(id)) return false
  // Rows hold their cells beside members of their own, and so does every object of the language.
  return /^[\w-]{4,64}$/.test(id) && !id.startsWith(LOCAL_FIELD_PREFIX) && !(id in { rowId: 0, sortKey: 0 })
}
