import { toolOnDemand } from '../../ui/onDemand.ts'
import { slashMenu } from './slashCommand.ts'

const SlashCommandDropdown = toolOnDemand(() => import('./SlashCommandDropdown.tsx'))

/** The slash menu while it is open. */
export function SlashMenu() {
  const editor = slashMenu.useStore(state => state.editor)
  return editor && <SlashCommandDropdown editor={editor} />
}
