import type { Send } from '../feature.ts'
import { guest } from '../people.ts'
import type { PanelButton } from './commandPanel.ts'
import { LANGUAGES, type MemoAddress } from './memoAddress.ts'

/** What the host and the server can do to an open memo. Each area of the editor adds the commands that it understands. */
export function memoCommands(
  { memo, view, writers }: MemoAddress,
  send: Send,
): Record<string, readonly PanelButton[]> {
  const isWeb = view === 'web' || view === 'shadow'
  // The native app is asked for its language once, as the page starts.
  const languages = isWeb ? Object.entries(LANGUAGES) : []
  const steer = (label: string, action: string, content = {}): PanelButton => ({
    label,
    run: () =>
      void fetch(`/collaboration/${memo}/${action}`, { method: 'POST', body: JSON.stringify(content) }),
  })
  const ask = (label: string, question: string, params = {}): PanelButton => ({
    label,
    cmdId: `${question}.request`,
    params: { requestId: 'host', ...params },
  })
  return {
    'The host': [
      { label: 'Read-only', cmdId: 'editor.config', params: { forceReadonly: true } },
      { label: 'Editable', cmdId: 'editor.config', params: { forceReadonly: false } },
      { label: 'No newer build', cmdId: 'editor.config', params: { hasNewerBuild: false } },
      { label: 'Refuse upgrades', cmdId: 'editor.config', params: { refusesUpgrades: true } },
      { label: 'New token', run: () => send('auth.token.update') },
      ...(writers.includes(guest)
        ? [{ label: 'Leave the public memo', cmdId: 'editor.public.memo.leave', params: { localId: memo } }]
        : []),
      ...languages.map(([language, label]) => ({ label, run: () => send('host:lang-change', language) })),
    ],
    'Its menus': [
      { label: 'To the start', cmdId: 'editor.scroll.toPosition', params: { position: 'start' } },
      { label: 'To the end', cmdId: 'editor.scroll.toPosition', params: { position: 'end' } },
      // A touch in the page begins again.
      ...(isWeb ? [] : [{ label: 'Done writing', cmdId: 'editor.editable', params: { editable: false } }]),
    ],
    'What it reads': [
      ask('Outline', 'editor.outline.get'),
      ask('Markdown', 'editor.content.get', { format: 'markdown' }),
      ask('HTML', 'editor.content.get', { format: 'html' }),
      { label: 'Copy', cmdId: 'editor.content.copy', params: { selectionOnly: true } },
    ],
    'For its AI': [
      ask('Selection', 'editor.ai.selection.get'),
      ask('Its content', 'editor.ai.context.get', { scope: 'selection' }),
      ask('Its place', 'editor.ai.selection.anchor.get'),
    ],
    'The server': [
      steer('Cut the links', 'drop'),
      steer('Link down', 'conditions', { linkDown: true }),
      steer('Link up', 'conditions', { linkDown: false }),
      steer('Hold acknowledgements', 'conditions', { holdAcknowledgements: true }),
      steer('Acknowledge', 'conditions', { holdAcknowledgements: false }),
      steer('End public access', 'conditions', { publicAccessRevoked: true }),
      steer('Allow public access', 'conditions', { publicAccessRevoked: false }),
      steer('Add a block of a newer build', 'seed', { content: [{ type: 'hologram' }] }),
    ],
  }
}
