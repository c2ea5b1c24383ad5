import { useEffect, useState } from 'react'
import { createEmitter } from '../../../common/createEmitter.ts'
import { isRecord } from '../../../common/isRecord.ts'
import { requestServer } from '../../shell/services/requestServer.ts'

/** What the server knows of the links between this memo and others. */
export interface ReferenceList {
  incoming: IncomingReference[]
  outgoing: { memoId: string; title: string }[]
  incomingTotal: number
  outgoingTotal: number
}

export interface IncomingReference {
  memoId: string
  title: string
  /** How many links that memo holds. */
  positionCount: number
  positions?: ReferencePosition[] | null
}

interface ReferencePosition {
  /** Where in that memo the link is, in the form of `encodeAnchorLink`. */
  anchor: string
  title: string
  order: number
}

const refreshes = createEmitter<string>()

/** Tells that the links of a memo have changed. */
export const refreshReferences = refreshes.emit

/** The links of a memo, loaded again whenever the page comes into view or `refreshReferences` tells of it. */
export function useReferenceList(memoId: string): ReferenceList | null {
  const [answer, setAnswer] = useState<{ memoId: string; data: ReferenceList } | null>(null)

  useEffect(() => {
    // The server doesn't know the memo yet.
    if (!memoId) return
    let latest = 0
    async function load() {
      const number = ++latest
      const { code, data } = await requestServer<ReferenceList | null>({
        url: '/note/auth/reference/list',
        method: 'POST',
        data: { memoId },
      })
      if (number === latest && code === 0 && data) setAnswer({ memoId, data: readReferences(data) })
    }
    const loadIfVisible = () => {
      if (document.visibilityState === 'visible') void load()
    }
    void load()
    document.addEventListener('visibilitychange', loadIfVisible)
    const endListening = refreshes.subscribe(changed => {
      if (changed === memoId) void load()
    })
    return () => {
      latest++
      document.removeEventListener('visibilitychange', loadIfVisible)
      endListening()
    }
  }, [memoId])

  return answer?.memoId === memoId ? answer.data : null
}

/** One wrong title would hide the links to all memos. */
function readReferences(data: ReferenceList): ReferenceList {
  const incoming = titled(data.incoming).map(each => ({ ...each, positions: titled(each.positions) }))
  return { ...data, incoming, outgoing: titled(data.outgoing) }
}

const titled = <Row extends { title: string }>(rows: readonly Row[] | null | undefined): Row[] =>
  (Array.isArray(rows) ? (rows as Row[]) : [])
    .filter(row => isRecord(row))
    .map(row => ({ ...row, title: typeof row.title === 'string' ? row.title : '' }))
