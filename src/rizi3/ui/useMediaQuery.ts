import { useSyncExternalStore } from 'react'

/** Touch at phone size: there, menus, popovers and dialogs rise from the bottom edge. */
const PHONE = '(pointer: coarse) and (max-width: 600px)'

export function useIsPhone(): boolean {
  return useMediaQuery(PHONE)
}

export function useMediaQuery(query: string): boolean {
  return useSyncExternalStore(
    tell => {
      const list = matchMedia(query)
      list.addEventListener('change', tell)
      return () => list.removeEventListener('change', tell)
    },
    () => matchMedia(query).matches,
  )
}
