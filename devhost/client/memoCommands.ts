import type { Send } from '../feature.ts'
import { guest } from '../people.ts'
import type { Conditions } from '../services/collaboration/server.ts'
import { type PanelButton, toggle } from './commandPanel.ts'
import type { MemoAddress } from './memoAddress.ts'

/** What the host and the server can do to an open memo. Features add groups of their own in `features/`. */
export function memoCommands(
  { memo, view, writers }: MemoAddress,
  conditions: Conditions,
  send: Send,
): Record<string, readonly PanelButton[]> {
  const isWeb = view === 'web' || view === 'shadow'
  const post = (action: string, content = {}) =>
    void fetch(`/collaboration/${memo}/${action}`, { method: 'POST', body: JSON.stringify(content) })
  const condition = (label: string, name: 'linkDown' | 'holdAcknowledgements' | 'publicAccessRevoked') =>
    toggle(label, isOn => post('conditions', { [name]: isOn }), conditions[name])
  const setting = (label: string, name: string, isOn = false) =>
    toggle(label, isOn => send('editor.config', { [name]: isOn }), isOn)
  const ask = (label: string, question: string, params = {}): PanelButton => ({
    label,
    cmdId: `${question}.request`,
    params: { requestId: 'host', ...params },
  })
  return {
    Configuration: [
      setting('Read-only', 'forceReadonly'),
      setting('Newer build available', 'hasNewerBuild', true),
      setting('Refuse upgrades', 'refusesUpgrades'),
      { label: 'Send a new token', run: () => send('auth.token.update') },
    ],
    Commands: [
      { label: 'Scroll to start', cmdId: 'editor.scroll.toPosition', params: { position: 'start' } },
      { label: 'Scroll to end', cmdId: 'editor.scroll.toPosition', params: { position: 'end' } },
      // A touch in the page begins again.
      ...(isWeb ? [] : [{ label: 'Done writing', cmdId: 'editor.editable', params: { editable: false } }]),
      ...(writers.includes(guest)
        ? [{ label: 'Leave the public memo', cmdId: 'editor.public.memo.leave', params: { localId: memo } }]
        : []),
    ],
    'Read the memo': [
      ask('Outline', 'editor.outline.get'),
      ask('Markdown', 'editor.content.get', { format: 'markdown' }),
      ask('HTML', 'editor.content.get', { format: 'html' }),
      { label: 'Copy selection', cmdId: 'editor.content.copy', params: { selectionOnly: true } },
    ],
    'Read the selection for AI': [
      ask('Summary', 'editor.ai.selection.get'),
      ask('Content', 'editor.ai.context.get', { scope: 'selection' }),
      ask('Anchor', 'editor.ai.selection.anchor.get'),
    ],
    'Collaboration server': [
      condition('Offline', 'linkDown'),
      condition('Hold acknowledgements', 'holdAcknowledgements'),
      condition('Public access revoked', 'publicAccessRevoked'),
      { label: 'Drop connections once', run: () => post('drop') },
      { label: 'Add a block of a newer build', run: () => post('seed', { content: [{ type: 'hologram' }] }) },
    ],
  }
}
