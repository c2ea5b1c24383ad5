import { useEffect, useState } from 'react'
import { connectionManager } from '../../collab/connection/webSocketConnectionManager.ts'
import type { HostProps } from '../../shell/config/hostProps.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { followHostConnection, NotReadyToConnect } from './memoOpening.ts'

/** Opens the memo that the host names and closes it when the component goes. Answers whether it is open. */
export function useOpenMemo(props: HostProps): boolean {
  const { docLocalId, documentId, token, wsUrl, fromType, editMode } = props
  const { pendingMeetingPublish, publishedMeetingStateBase64, confirmedRecordingNotes } = props
  const [isOpen, setOpen] = useState(false)
  const [isWaiting, setWaiting] = useState(false)

  useEffect(() => () => useEditorStore.getState().resetFn(), [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: tries again only when the host sends what was missing
  useEffect(() => {
    if (isOpen || (isWaiting && !(token && wsUrl))) return
    let isCurrent = true
    const opening = useEditorStore.getState().initFn(props)
    opening.then(
      () => isCurrent && setOpen(true),
      error => {
        if (!isCurrent) return
        if (error instanceof NotReadyToConnect && error.mayCome) {
          console.warn('[EditorPage]', error.message)
          return setWaiting(true)
        }
        console.error('[EditorPage]', error)
        // While drawing, it reaches the page's ErrorBoundary.
        setOpen(() => {
          throw error
        })
      },
    )
    return () => {
      isCurrent = false
    }
  }, [isOpen, isWaiting, token, wsUrl])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the rest of the configuration connects nothing
  useEffect(() => {
    if (isOpen) followHostConnection(props)
  }, [isOpen, editMode, token, wsUrl])

  useEffect(() => {
    if (isOpen && token && docLocalId) connectionManager.syncHostToken(token, docLocalId)
  }, [isOpen, token, docLocalId])

  useEffect(() => {
    if (!isOpen || !docLocalId || !documentId || pendingMeetingPublish || !publishedMeetingStateBase64) return
    connectionManager.connectPublishedMeeting(
      docLocalId,
      publishedMeetingStateBase64,
      fromType,
      confirmedRecordingNotes,
    )
  }, [
    isOpen,
    docLocalId,
    documentId,
    pendingMeetingPublish,
    publishedMeetingStateBase64,
    fromType,
    confirmedRecordingNotes,
  ])

  return isOpen
}
