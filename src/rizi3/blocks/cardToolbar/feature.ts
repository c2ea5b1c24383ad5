import { lazy } from 'react'
import type { Feature } from '../../editing/features.ts'

export const cardToolbar: Feature = {
  frame: {
    hoverTools: lazy(() =>
      import('./BlockHoverToolbar.tsx').then(({ BlockHoverToolbar }) => ({ default: BlockHoverToolbar })),
    ),
  },
}
