import { lazy } from 'react'
import { useSlashMenuStore } from './slashMenuStore.ts'

const SlashCommandDropdown = lazy(() => import('./SlashCommandDropdown.tsx'))

/** The slash menu while it is open. */
export function SlashMenu() {
  const editor = useSlashMenuStore(state => state.editor)
  return editor && <SlashCommandDropdown editor={editor} />
}
