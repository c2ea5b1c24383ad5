import { useSyncExternalStore } from 'react'
import { Platform } from '../shell/platform.ts'

/** Whether this is a phone, where menus, popovers and dialogs rise from the bottom edge. */
export function useIsPhone(): boolean {
  const isTouched = useMediaQuery('(pointer: coarse)') || Platform.isApp()
  return useMediaQuery('(max-width: 600px)') && isTouched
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
