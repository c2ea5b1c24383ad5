import { listenToPage } from '../../../common/listenToPage.ts'

const saves = new Set<() => boolean>()

/**
 * Has something half-written stored before the page may end, until the returned function is called. `save` may be called
 * several times, and gives false when something is left that can't be stored.
 */
export function saveBeforeLeaving(save: () => boolean): () => void {
  saves.add(save)
  return () => void saves.delete(save)
}

const saveAll = () => [...saves].map(save => save()).every(Boolean)

/**
 * Stores what is half-written while the page still can: at "pagehide", IndexedDB takes no transaction any more. Whether one
 * that begins at "beforeunload" is committed depends on how fast the next page answers, so the browser asks while
 * `isStoring` says so. Phones end hidden pages without a word. Gives what ends this.
 */
export function watchLeaving(isStoring: () => boolean): () => void {
  const endAsking = listenToPage('beforeunload', event => {
    // First of all: window listeners run in the order in which they were added, captured or not.
    const isSaved = saveAll()
    if (!isSaved || isStoring()) event.preventDefault()
  })
  const onVisibility = () => void (document.hidden && saveAll())
  globalThis.document?.addEventListener('visibilitychange', onVisibility)
  return () => {
    endAsking()
    globalThis.document?.removeEventListener('visibilitychange', onVisibility)
  }
}
