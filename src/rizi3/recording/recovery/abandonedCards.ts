import type { Editor } from '@tiptap/core'
import { useEditorStore } from '../../shell/editorStore.ts'
import { mayEditNow } from '../../shell/editRight.ts'
import { Platform } from '../../shell/platform.ts'
import { isCardClaimed } from '../block/liveness.ts'
import { cardBlockIn } from '../card/cardBlock.ts'
import { openCards } from '../card/control.ts'
import { SETTINGS } from '../settings.ts'
import { isUnderWay, RecordingStatus } from '../status.ts'
import { listLocalRecordings } from '../storage/localRecordings.ts'
import { holdLock, recordingLock } from '../storage/namedLocks.ts'
import { onRecoveryMessage } from '../storage/recoveryChannel.ts'
import { type RememberedCard, rememberedCards } from '../storage/rememberedCards.ts'

/**
 * Looks after the cards that this device has recorded: one that still says so after a crash is stopped, or gone on with
 * where the host records. Only this device may do that: to all others the recorder may just be offline.
 */
export function followAbandonedCards(editor: Editor, docLocalId: string): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isEnded = false
  /** Cards that were in the memo during this visit: an undo may bring a deleted one back, still recording. */
  const seen = new Set<string>()

  async function look() {
    clearTimeout(timer)
    const cards = await rememberedCards.list(docLocalId)
    for (const card of cards) await lookAfter(card).catch(error => console.warn('[AIMeetingNote]', error))
    if (cards.length && !isEnded) timer = setTimeout(look, SETTINGS.heartbeat.interval)
  }

  async function lookAfter({ cardId, endedAt }: RememberedCard) {
    const { provider } = useEditorStore.getState()
    const card = openCards.get(cardId)
    const block = cardBlockIn(editor, cardId)
    if (!block.isDeleted()) seen.add(cardId)
    else if (seen.has(cardId)) return
    if (isEnded || card?.isRecording || !provider?.isSynced || !mayEditNow()) return
    const saysItRecords = isUnderWay(block.attributes().recordingStatus)
    // The app has gone on recording. The card may still be loading.
    if (saysItRecords && Platform.isApp() && !endedAt) return card?.adoptHostRecording()
    if (isCardClaimed(block.document!, cardId) || !(await isRecordingOver(cardId))) return
    if (saysItRecords)
      block.write({
        recordingStatus: RecordingStatus.STOPPED,
        ...(endedAt && { recordEndTime: endedAt }),
      })
    // Until the server has it, the next visit may find the card recording again.
    else if (!provider.hasUnsyncedChanges) await rememberedCards.forget(docLocalId, cardId)
  }

  const ends = [
    rememberedCards.subscribe(() => void look()),
    // Another tab may have begun to record, or have gone: this one uploads then what it has left.
    onRecoveryMessage(() => void look()),
  ]
  void look()
  return () => {
    isEnded = true
    clearTimeout(timer)
    for (const end of ends) end()
  }
}

/** Another tab of this device may still be recording the card, or about to begin. */
async function isRecordingOver(cardId: string): Promise<boolean> {
  const recordings = await listLocalRecordings().catch(() => [])
  for (const { dir, meta } of recordings) {
    if (meta?.cardId !== cardId || meta.state !== 'recording') continue
    const release = await holdLock(recordingLock(dir), { ifAvailable: true })
    if (!release) return false
    release()
  }
  return true
}
