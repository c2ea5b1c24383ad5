import { lazy } from 'react'
import type { Feature } from '../../editing/features.ts'

/** Which memos link to this one, and to which ones it links. */
export const references: Feature = {
  frame: { afterText: lazy(() => import('./References.tsx')) },
}
