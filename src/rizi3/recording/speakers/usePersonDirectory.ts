import { useEffect, useMemo, useSyncExternalStore } from 'react'
import {
  type Contact,
  getContacts,
  requestContacts,
  subscribeContacts,
} from '../../shell/services/contacts.ts'

/** The people whom a speaker can be, and their names by id. */
export function usePersonDirectory(enabled = true) {
  const persons = useSyncExternalStore(subscribeContacts, getContacts)
  const isMissing = enabled && !persons.length
  useEffect(() => {
    if (isMissing) void requestContacts()
  }, [isMissing])
  const personMap = useMemo(() => new Map(persons.map(({ id, label }) => [id, label])), [persons])
  return { persons: persons as readonly Contact[], personMap }
}
