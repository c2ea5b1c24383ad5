import { lazy } from 'react'
import { slashMenu } from './slashCommand.ts'

const SlashCommandDropdown = lazy(() => import('./SlashCommandDropdown.tsx'))

/** The slash menu while it is open. */
export function SlashMenu() {
  const editor = slashMenu.useStore(state => state.editor)
  return editor && <SlashCommandDropdown editor={editor} />
}
