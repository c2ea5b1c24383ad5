import type { Editor } from '@tiptap/core'
import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { getEditorSharedDoc } from '../../editing/yjs/sharedDocument.ts'
import type { MeetingCardAttributes } from '../block/attributes.ts'
import { isCardInterrupted } from '../block/liveness.ts'
import { SETTINGS } from '../settings.ts'
import { isUnderWay } from '../status.ts'
import { observeSentences, readSentences } from '../transcript/cardTranscript.ts'
import type { TranscriptMessage } from '../transcript/messages.ts'
import { cardBlockIn } from './cardBlock.ts'
import { MeetingCardControl } from './control.ts'
import { MeetingCardRegistry } from './registry.ts'

/** The control of a card, for as long as the card is shown. None in a memo that is only displayed. */
export function useMeetingControl(
  editor: Editor,
  cardId: string,
  isStatic: boolean,
): MeetingCardControl | null {
  const [control, setControl] = useState<MeetingCardControl | null>(null)
  useEffect(() => {
    if (isStatic) return
    const created = new MeetingCardControl(cardBlockIn(editor, cardId))
    setControl(created)
    if (MeetingCardRegistry.pendingAutoStart.delete(cardId)) void created.handleStart()
    return () => created.dispose()
  }, [editor, cardId, isStatic])
  return control
}

const never = () => () => {}

/** What the control shows now. The component draws again when that changes. */
export function useControlView(control: MeetingCardControl | null) {
  const recording = useSyncExternalStore(control?.subscribe ?? never, () => control?.view ?? null)
  const summary = useSyncExternalStore(control?.subscribe ?? never, () => control?.summary.view ?? null)
  return { recording, summary }
}

/** The sentences of a card, the same list until one of them changes. */
export function useCardSentences(
  editor: Editor,
  cardId: string,
  transcriptContent: MeetingCardAttributes['transcriptContent'],
): readonly TranscriptMessage[] {
  const document = getEditorSharedDoc(editor)
  const cache = useRef<{ of: unknown; sentences: readonly TranscriptMessage[] }>(undefined)
  const subscribe = useCallback(
    (changed: () => void) => {
      if (!document || !cardId) return () => {}
      return observeSentences(document, cardId, () => {
        cache.current = undefined
        changed()
      })
    },
    [document, cardId],
  )
  return useSyncExternalStore(subscribe, () => {
    if (cache.current?.of !== transcriptContent || !cache.current)
      cache.current = {
        of: transcriptContent,
        sentences: readSentences(document, cardId, transcriptContent),
      }
    return cache.current.sentences
  })
}

/** Whether the card says that it records although its recorder hasn't been heard of for a while. */
export function useIsInterrupted(editor: Editor, cardId: string, status: unknown): boolean {
  const document = getEditorSharedDoc(editor)
  const isWatched = isUnderWay(status) && document !== undefined
  const subscribe = useMemo(
    () =>
      isWatched
        ? (look: () => void) => {
            const timer = setInterval(look, SETTINGS.heartbeat.interval)
            return () => clearInterval(timer)
          }
        : never,
    [isWatched],
  )
  return useSyncExternalStore(subscribe, () => isWatched && isCardInterrupted(document!, cardId))
}

const followConnection = (changed: () => void) => {
  for (const name of ['online', 'offline']) window.addEventListener(name, changed)
  return () => {
    for (const name of ['online', 'offline']) window.removeEventListener(name, changed)
  }
}

/** Whether the browser knows that it has no connection. */
export function useIsOffline(): boolean {
  return useSyncExternalStore(followConnection, () => navigator.onLine === false)
}

/** A value that is read anew every second while `isMoving`. */
export function useEverySecond<Value>(read: () => Value, isMoving: boolean): Value {
  const subscribe = useMemo(
    () =>
      isMoving
        ? (look: () => void) => {
            const timer = setInterval(look, 500)
            return () => clearInterval(timer)
          }
        : never,
    [isMoving],
  )
  return useSyncExternalStore(subscribe, read)
}
