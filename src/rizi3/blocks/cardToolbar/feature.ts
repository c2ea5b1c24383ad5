import type { Feature } from '../../editing/features.ts'
import { onDemand } from '../../ui/onDemand.ts'

export const cardToolbar: Feature = {
  frame: {
    hoverTools: onDemand(() =>
      import('./BlockHoverToolbar.tsx').then(({ BlockHoverToolbar }) => ({ default: BlockHoverToolbar })),
    ),
  },
}
