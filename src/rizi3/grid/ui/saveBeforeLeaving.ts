import { listenToPage } from '../../../common/listenToPage.ts'

const saves = new Set<() => boolean>()
/** One for each open table: whether it is storing or sending something. */
const tables = new Set<() => boolean>()
let endListening = () => {}

/**
 * Has something half-written stored before the page may end, and when its editor closes: that calls the returned function.
 * `save` is called several times, and gives false when something is left that can't be stored.
 */
export function saveBeforeLeaving(save: () => boolean): () => void {
  saves.add(save)
  return () => {
    if (saves.delete(save)) save()
  }
}

/**
 * Has the browser ask before it leaves the page while a table is storing or sending something, until the returned function is called.
 * What is half-written on the page is stored then, too, and whenever the page is hidden.
 */
export function watchLeaving(isBusy: () => boolean): () => void {
  if (!tables.size) endListening = listenToLeaving()
  tables.add(isBusy)
  return () => {
    if (tables.delete(isBusy) && !tables.size) endListening()
  }
}

const saveAll = () => [...saves].map(save => save()).every(Boolean)

/**
 * At "pagehide", IndexedDB takes no transaction any more. Whether one that begins at "beforeunload" is committed depends on
 * how fast the next page answers, so the browser asks. Phones end hidden pages without a word.
 */
function listenToLeaving(): () => void {
  const endAsking = listenToPage('beforeunload', event => {
    // First of all: it is what the tables are storing then.
    const isSaved = saveAll()
    if (!isSaved || [...tables].some(isBusy => isBusy())) event.preventDefault()
  })
  const onVisibility = () => void (document.hidden && saveAll())
  globalThis.document?.addEventListener('visibilitychange', onVisibility)
  return () => {
    endAsking()
    globalThis.document?.removeEventListener('visibilitychange', onVisibility)
  }
}
