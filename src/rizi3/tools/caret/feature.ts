import type { Feature } from '../../editing/features.ts'
import { CaretBehindField } from './caretBehindField.ts'
import { ClickToCaret } from './clickToCaret.ts'
import { JoinSplitParagraph } from './joinSplitParagraph.ts'
import { KeepAlignment } from './keepAlignment.ts'
import { keepCaretInSight } from './keepCaretInSight.ts'
import { MarginCaret } from './MarginCaret.tsx'
import { scrollingGuard } from './scrollingGuard.ts'
import { showUndoneChange } from './showUndoneChange.ts'
import { SteadyMouseSelection } from './steadyMouseSelection.ts'
import { TouchSelectionGuard } from './touchSelectionGuard.ts'

/** Where clicks and touches put the caret, and what input methods leave around it. */
export const caret: Feature = {
  extensions: {
    document: ({ isPreview }) =>
      isPreview
        ? []
        : [
            CaretBehindField,
            ClickToCaret,
            TouchSelectionGuard,
            SteadyMouseSelection,
            KeepAlignment,
            JoinSplitParagraph,
          ],
  },
  frame: { besideText: MarginCaret },
  companions: { scrollingGuard, keepCaretInSight, showUndoneChange },
}
