import { readRowInitMode } from '../core/index.ts'

/** Versions of the desktop shell whose server makes new databases without their first rows. */
const VERSIONS: readonly unknown[] = ['1.25.0', '1.25.1']

interface NewDatabase {
  account: string
  localId: string
  embedded: boolean
  scene: string | undefined
  preview: boolean
  readonly: boolean
  desktop: boolean
  desktopVersion: unknown
  documentId: string
}

/** Has the page make the first rows of a new database where the desktop shell doesn't. */
export function markDesktopGridInit(page: NewDatabase): void {
  const { account, localId, embedded, scene, preview, readonly, desktop, desktopVersion, documentId } = page
  const isNew = embedded && scene === 'web' && !preview && !readonly && account && localId && !documentId
  if (!isNew || !desktop || !VERSIONS.includes(desktopVersion) || readRowInitMode(account, localId)) return
  try {
    const key = `orvik_grid_init_${account}:${localId}`
    if (localStorage.getItem(key) === null) localStorage.setItem(key, 'local')
  } catch {
    // Then the server decides.
  }
}
