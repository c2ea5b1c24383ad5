import type { Feature } from '../../editing/features.ts'
import { SlashMenu } from './SlashMenu.tsx'
import { SlashCommand } from './slashCommand.ts'

export const slash: Feature = {
  extensions: { document: ({ isPreview }) => (isPreview ? [] : [SlashCommand]) },
  frame: { besideText: SlashMenu },
}
