import { useSyncExternalStore } from 'react'
import { personColor } from '../../../ui/controls/personColor.ts'
import { readableOn } from '../../../ui/readableOn.ts'
import { type GridSession, getPresence, getRuntime, subscribePresence, t } from '../../core/index.ts'
import { getPerson } from '../cells/persons.ts'
import { SIZE } from '../tokens.ts'
import type { GridCanvas } from './gridCanvas.ts'
import type { LayoutCounter } from './layoutCounter.ts'

/** A cursor of the same user in another window counts for so long after its last move, in ms. */
const STALE = 60_000

interface PresenceMarksProps {
  session: GridSession
  canvas: GridCanvas
  layout: LayoutCounter
}

/** Frames the cells at which other people are, in their colours. */
export function PresenceMarks({ session, canvas, layout }: PresenceMarksProps) {
  const { tableId, clientId, store } = session
  const presence = useSyncExternalStore(
    changed => subscribePresence(tableId, changed),
    () => getPresence(tableId),
  )
  useSyncExternalStore(layout.subscribe, () => (presence.cursors.size ? layout.get() : 0))
  const { currentUserId } = getRuntime()
  const marks = [...presence.cursors.values()].flatMap(cursor => {
    const { userId, focusCell, selection, ts } = cursor
    if (userId === currentUserId) {
      const isOtherWindow = selection?.clientId && selection.clientId !== clientId
      if (!isOtherWindow || (typeof ts === 'number' && Date.now() - ts > STALE)) return []
    }
    if (!focusCell) return []
    const { rowId, fieldId } = focusCell
    const rect = canvas.rectOf({ rowId: store.currentId(rowId), fieldId: store.currentId(fieldId) })
    if (!rect || rect.top < SIZE.headerHeight - 1) return []
    const person = getPerson(userId)
    const name = person?.name.trim() || cursor.userName?.trim() || t('memo.database.person.unknown')
    const color = cursor.color ?? person?.color ?? personColor(userId)
    // In another cell, the name is shown anew.
    return { key: `${userId}:${rowId}:${fieldId}`, name, color, rect }
  })
  if (!marks.length) return null
  return (
    <div className="grid-presences">
      {marks.map(({ key, name, color, rect }) => (
        <div key={key} className="grid-presence" style={{ ...rect, borderColor: color }}>
          <span style={{ background: color, color: readableOn(color) }}>{name}</span>
        </div>
      ))}
    </div>
  )
}
