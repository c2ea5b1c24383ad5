import { lazy } from 'react'
import type { Feature } from '../editing/features.ts'

/** Two saved versions of a memo, and what changed between them. */
export const diff: Feature = {
  pages: [{ path: '/diff', Page: lazy(() => import('./DiffPage.tsx')) }],
}
