import type { Feature } from '../../editing/features.ts'
import { onDemand } from '../../ui/onDemand.ts'

/** Which memos link to this one, and to which ones it links. */
export const references: Feature = {
  frame: { afterText: onDemand(() => import('./References.tsx')) },
}
