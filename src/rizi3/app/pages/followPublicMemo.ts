import type * as Y from 'yjs'
import { presenceRecords } from '../../collab/presence/collabPresence.ts'
import { collectPresenceUsers, type PresenceUser } from '../../collab/presence/presenceUsers.ts'
import { connectPublicMemo, type PublicMemoEvent } from '../../collab/presence/publicMemo.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.public.memo.event': { type: PublicMemoEvent; memoId: string }
  }
  interface ToPage {
    'editor.public.memo.leave': { localId?: string }
  }
}

interface PublicMemo {
  yDoc: Y.Doc
  url: string
  localId: string
  memoId: string
  userName?: string
}

/** Follows a public memo and tells the host who else reads it, until the host or the returned function ends that. */
export function followPublicMemo(memo: PublicMemo): () => void {
  const { localId, memoId } = memo
  const stop = connectPublicMemo({
    ...memo,
    onEvent: type => hostBus.emit('editor.public.memo.event', { type, memoId }),
    onProvider({ awareness }, guestId) {
      if (!awareness) return
      let last = ''
      const tell = (users: PresenceUser[]) => {
        if (JSON.stringify(users) !== last) hostBus.emit('editor.collab.presence', { localId, users })
        last = JSON.stringify(users)
      }
      const report = () => tell(collectPresenceUsers(presenceRecords(awareness.getStates()), guestId))
      awareness.on('update', report)
      report()
      return () => {
        awareness.off('update', report)
        tell([])
      }
    },
  })
  const endListening = hostBus.on('editor.public.memo.leave', message => {
    if (message.localId === localId) stop()
  })
  return () => {
    endListening()
    stop()
  }
}
