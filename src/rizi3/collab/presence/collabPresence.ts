import type { Editor } from '@tiptap/core'
import type { Awareness } from 'y-protocols/awareness'
import { awarenessStatesOf } from '../../editing/yjs/sharedDocument.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { collectPresenceUsers, type PresenceRecord, type PresenceUser } from './presenceUsers.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.collab.presence': {
      localId?: string
      users: readonly Omit<PresenceUser, 'clientId' | 'orgId'>[]
    }
  }
}

const lastSignatures = new WeakMap<Editor, string>()

/** Tells the host who else has the memo open, when that changed since the editor's last report. */
export function emitCollabPresence(editor: Editor | null, ownUserId: string, localId: string) {
  if (!editor || editor.isDestroyed) return
  const users = collectPresenceUsers(
    presenceRecords(awarenessStatesOf(useEditorStore.getState().yDoc)),
    ownUserId,
  )
  const signature = users.map(signatureOf).join('|')
  if (lastSignatures.get(editor) === signature) return
  lastSignatures.set(editor, signature)
  const payload = { localId, users }
  console.log('[emitCollabPresence]', payload)
  hostBus.emit('editor.collab.presence', payload)
}

export function presenceRecords(people: Awareness['states']): PresenceRecord[] {
  return [...people].map(([clientId, { user }]) => ({ ...user, clientId }))
}

function signatureOf({ id, openTime, name, avatar, anonymous, color }: PresenceUser): string {
  return [id, openTime, name, avatar, anonymous ?? false, color ?? ''].join(':')
}
