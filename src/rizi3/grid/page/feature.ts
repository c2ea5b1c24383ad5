import type { Feature } from '../../editing/features.ts'
import { EmbeddedDatabase, StandaloneDatabase } from './databasePages.tsx'

export const databasePages: Feature = {
  pages: [
    { path: '/database/embed', Page: EmbeddedDatabase },
    { path: '/database/embed/:memoId', Page: EmbeddedDatabase },
    { path: '/database/:memoId', Page: StandaloneDatabase },
  ],
}
