import type { Feature } from '../../editing/features.ts'
import { ClickToCaret } from './clickToCaret.ts'
import { MarginCaret } from './MarginCaret.tsx'
import { scrollingGuard } from './scrollingGuard.ts'
import { TouchSelectionGuard } from './touchSelectionGuard.ts'

/** Where clicks, taps and touches put the caret. */
export const caret: Feature = {
  extensions: { document: ({ isPreview }) => (isPreview ? [] : [ClickToCaret, TouchSelectionGuard]) },
  frame: { besideText: MarginCaret },
  companions: { scrollingGuard },
}
