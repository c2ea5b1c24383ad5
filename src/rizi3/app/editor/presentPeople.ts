import type { Editor } from '@tiptap/core'
import type * as Y from 'yjs'
import { emitCollabPresence } from '../../collab/presence/collabPresence.ts'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { followStore } from './followStore.ts'

/** Tells the others in the memo who this is, with the name and picture that the host gives now. */
export function showUser(yDoc: Y.Doc): () => void {
  const openTime = Date.now()
  return followStore(
    ({ hostProps }) => {
      if (!hostProps) return null
      const { userId, orgId, userName: name, userColor: color, avatar } = hostProps
      return { id: userId, name, color, avatar, userId, orgId }
    },
    user => {
      if (!user) return
      const { currentUser, setCurrentUser } = useEditorStore.getState()
      // Hosts leave out later what they have said before.
      const name = user.name || currentUser.name
      const avatar = user.avatar || currentUser.avatar
      setCurrentUser({ id: user.id, name, color: user.color, avatar })
      awarenessOf(yDoc).setLocalStateField('user', { ...user, name, avatar, openTime })
    },
  )
}

/** Whoever renews a connection is away for a moment. */
const GONE_AFTER = 1000

/** Tells the host who else is in the memo. */
export function reportPresence(editor: Editor, yDoc: Y.Doc): () => void {
  const presence = awarenessOf(yDoc)
  let departure: ReturnType<typeof setTimeout> | undefined

  function report() {
    departure = undefined
    const { currentUser, docLocalId } = useEditorStore.getState()
    emitCollabPresence(editor, currentUser.id, docLocalId ?? '')
  }
  function follow({ removed }: { removed: number[] }) {
    if (!removed.length) return departure ? undefined : report()
    clearTimeout(departure)
    departure = setTimeout(report, GONE_AFTER)
  }

  presence.on('update', follow)
  report()
  return () => {
    presence.off('update', follow)
    clearTimeout(departure)
  }
}
