import type { HostCommand } from '../../editing/features.ts'

/** Inserts whom the user chose in the host's own list of people. */
export const insertHostMention: HostCommand = (editor, { id, label, avatar }) => {
  if (!id || !editor.isEditable) return
  editor.commands.insertMention({
    id: String(id),
    label: String(label ?? ''),
    avatar: typeof avatar === 'string' ? avatar : '',
  })
}
