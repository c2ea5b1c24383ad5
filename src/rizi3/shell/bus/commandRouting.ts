const BLOCK = 'toolbar.command.block'
const ATOMIC = 'toolbar.command.atomic'

/** The commands that share an event, by the beginning of their ids. */
const SHARED_EVENTS: readonly [idBegins: string, event: string][] = [
  ['editor.block.', BLOCK],
  ['editor.list.', BLOCK],
  ['editor.align.', BLOCK],
  ['editor.indent.', BLOCK],
  ['editor.text.', ATOMIC],
  ['editor.insert.math', ATOMIC],
  ['editor.insert.table', ATOMIC],
  ['editor.insert.mention', ATOMIC],
  ['editor.insert.memoLink', ATOMIC],
  ['editor.memoLink.', ATOMIC],
  ['editor.insert.date', ATOMIC],
  ['editor.insert.aiMeetingNote', ATOMIC],
  ['editor.record.aiMeetingStatus', ATOMIC],
  ['editor.comment.visibility', ATOMIC],
  ['editor.insert.multiColumn', ATOMIC],
  ['editor.codeDiagram.create', ATOMIC],
  ['editor.content.copy', ATOMIC],
  ['editor.modal', ATOMIC],
  ['editor.history', ATOMIC],
  ['editor.search.input', ATOMIC],
  ['editor.content.focus', ATOMIC],
  ['editor.content.blur', ATOMIC],
  ['editor.range', ATOMIC],
  ['editor.layout.', ATOMIC],
  ['editor.scroll.', ATOMIC],
]

/** The event under which a native command reaches the editor: one that many share, or the command's own id. */
export function getEventTypeByCommandId(commandId: unknown): string | undefined {
  if (typeof commandId !== 'string') {
    console.warn('getEventTypeByCommandId command not string', commandId)
    return undefined
  }
  if (commandId === 'editor.insert.subpageIndex') return ATOMIC
  return SHARED_EVENTS.find(([beginning]) => commandId.startsWith(beginning))?.[1] ?? commandId
}
