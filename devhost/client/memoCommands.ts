import type { PanelButton } from './commandPanel.ts'
import { LANGUAGES, type MemoAddress } from './memoAddress.ts'

/** What the host and the server can do to an open memo. Each area of the editor adds the commands that it understands. */
export function memoCommands(
  { memo, view }: MemoAddress,
  send: (command: string, payload?: unknown) => void,
): Record<string, readonly PanelButton[]> {
  const isWeb = view === 'web' || view === 'shadow'
  // The native app is asked for its language once, as the page starts.
  const languages = isWeb ? Object.entries(LANGUAGES) : []
  const steer = (label: string, action: string, content = {}): PanelButton => ({
    label,
    run: () =>
      void fetch(`/collaboration/${memo}/${action}`, { method: 'POST', body: JSON.stringify(content) }),
  })
  return {
    'The host': [
      { label: 'Read-only', cmdId: 'editor.config', params: { forceReadonly: true } },
      { label: 'Editable', cmdId: 'editor.config', params: { forceReadonly: false } },
      { label: 'New token', run: () => send('auth.token.update') },
      ...languages.map(([language, label]) => ({ label, run: () => send('host:lang-change', language) })),
    ],
    'Its toolbar': [
      { label: 'Quote', cmdId: 'editor.block.quote' },
      { label: 'Code', cmdId: 'editor.block.code' },
      { label: 'Line', cmdId: 'editor.block.horizontalRule' },
      { label: 'Indent', cmdId: 'editor.indent.adjust', params: { delta: 1 } },
      { label: 'Search', cmdId: 'editor.search.input.search', params: { keyword: 'memo' } },
    ],
    'The server': [
      steer('Cut the links', 'drop'),
      steer('Link down', 'conditions', { linkDown: true }),
      steer('Link up', 'conditions', { linkDown: false }),
      steer('Hold acknowledgements', 'conditions', { holdAcknowledgements: true }),
      steer('Acknowledge', 'conditions', { holdAcknowledgements: false }),
    ],
  }
}
