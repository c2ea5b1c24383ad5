import { Suspense } from 'react'
import { BusyIndicator } from '../../ui/controls/BusyIndicator.tsx'
import { onDemand } from '../../ui/onDemand.ts'

// Loads with every memo: the pages themselves load when they are shown.
const DatabasePage = onDemand(() => import('./DatabasePage.tsx'))
const PublicGridPage = onDemand(() => import('./PublicGridPage.tsx'))

/** The kinds of documents that are databases, as the server numbers them. */
const DATABASE_TYPES: readonly unknown[] = [11, 12]

/** Whether the host opens a database and not a memo. */
export const isDatabaseFromType = (fromType: unknown): boolean => DATABASE_TYPES.includes(fromType)

/** A database that fills the page, within a frame of the host. */
export const EmbeddedDatabase = ({ memoId, preview = false }: { memoId?: string; preview?: boolean }) => (
  <Suspense fallback={<BusyIndicator />}>
    <DatabasePage memoId={memoId} embedded preview={preview} />
  </Suspense>
)

export const StandaloneDatabase = ({ memoId }: { memoId?: string }) => (
  <Suspense fallback={<BusyIndicator />}>
    <DatabasePage memoId={memoId} />
  </Suspense>
)

/** A public database, for readers without an account. */
export const PublicDatabase = () => (
  <Suspense fallback={<BusyIndicator />}>
    <PublicGridPage />
  </Suspense>
)
