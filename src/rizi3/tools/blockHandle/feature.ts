import type { Feature } from '../../editing/features.ts'
import { BlockActionBar } from './BlockActionBar.tsx'

export const blockHandle: Feature = { frame: { hoverTools: BlockActionBar } }
