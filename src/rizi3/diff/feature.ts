import type { Feature } from '../editing/features.ts'
import { onDemand } from '../ui/onDemand.ts'

/** Two saved versions of a memo, and what changed between them. */
export const diff: Feature = {
  pages: [{ path: '/diff', Page: onDemand(() => import('./DiffPage.tsx')) }],
}
