import type { Editor } from '@tiptap/core'
import type * as Y from 'yjs'
import { emitCollabPresence } from '../collab/presence/collabPresence.ts'
import { presenceIn } from '../editing/sharedDocument.ts'
import { useEditorStore } from '../shell/editorStore.ts'
import { followStore } from './followStore.ts'

/** Tells the others in the memo who this is, with the name and picture that the host gives now. */
export function showUser(document: Y.Doc): () => void {
  const openTime = Date.now()
  return followStore(
    ({ hostProps }) => {
      if (!hostProps) return null
      const { userId, orgId, userName: name, userColor: color, avatar } = hostProps
      return { id: userId, name, color, avatar, userId, orgId }
    },
    user => {
      if (!user) return
      const { id, name, color, avatar } = user
      useEditorStore.getState().setCurrentUser({ id, name, color, avatar })
      presenceIn(document).setLocalStateField('user', { ...user, openTime })
    },
  )
}

/** Tells the host who else is in the memo. */
export function reportPresence(editor: Editor, document: Y.Doc): () => void {
  const presence = presenceIn(document)
  const report = () => {
    const { currentUser, docLocalId } = useEditorStore.getState()
    emitCollabPresence(editor, currentUser.id, docLocalId ?? '')
  }
  presence.on('update', report)
  report()
  return () => presence.off('update', report)
}
