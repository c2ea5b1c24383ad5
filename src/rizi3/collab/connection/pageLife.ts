interface PageLife {
  /** The person looks at the page again, or the device has a network again. */
  wakeUp(): void
  /** The page ends, or is put away so that the browser can bring it back as it is. */
  putAway(): void
  broughtBack(): void
}

/** Tells what becomes of the page. Gives back what ends that. */
export function followPageLife(life: PageLife): () => void {
  if (typeof window === 'undefined') return () => {}
  const following = new AbortController()
  const { signal } = following
  document.addEventListener(
    'visibilitychange',
    () => {
      if (document.visibilityState === 'visible') life.wakeUp()
    },
    { signal },
  )
  window.addEventListener('online', life.wakeUp, { signal })
  window.addEventListener('pagehide', life.putAway, { signal })
  window.addEventListener(
    'pageshow',
    event => {
      if (event.persisted) life.broughtBack()
    },
    { signal },
  )
  return () => following.abort()
}
