import { useEffect, useState } from 'react'
import { connectionManager } from '../collab/connection/webSocketConnectionManager.ts'
import { HeightObserver } from '../editing/view/HeightObserver.tsx'
import { useHostProps } from '../shell/config/hostConfiguration.ts'
import { useEditorStore } from '../shell/editorStore.ts'
import { ErrorBoundary } from '../ui/ErrorBoundary.tsx'
import { DiffComparison } from './DiffComparison.tsx'

/** The page that compares the two versions that the host names. */
export default function DiffPage() {
  const hostProps = useHostProps()
  const { docLocalId, token, wsUrl, prevSnapshot, snapshot, currentStateBase64 } = hostProps ?? {}
  const canConnect = Boolean(token && wsUrl)
  const [isOpen, setOpen] = useState(false)

  // biome-ignore lint/correctness/useExhaustiveDependencies: opens the memo anew only when it is another one
  useEffect(() => {
    if (!hostProps) return
    let isCurrent = true
    const { initFn, resetFn } = useEditorStore.getState()
    const flags = {
      hasSnapshot: Boolean(snapshot),
      hasPrevSnapshot: Boolean(prevSnapshot),
      hasCurrentStateBase64: Boolean(currentStateBase64),
    }
    console.log('[DiffPage] open', flags)
    // The state that the host gives for writing may lack deleted content, and what is in the document once stays as it is.
    initFn({ ...hostProps, stateBase64: undefined }, { disableGC: true })
      .catch(error => console.warn('[DiffPage] The memo is not connected', error))
      .then(() => isCurrent && setOpen(true))
    return () => {
      isCurrent = false
      setOpen(false)
      resetFn()
    }
  }, [docLocalId, canConnect])

  useEffect(() => {
    if (isOpen && token && docLocalId) connectionManager.syncHostToken(token, docLocalId)
  }, [isOpen, token, docLocalId])

  if (!isOpen) return null
  const versions = [prevSnapshot, snapshot, currentStateBase64].join()
  const currentVersion = currentStateBase64 ? (
    <div className="diff-error-fallback">
      <DiffComparison currentStateBase64={currentStateBase64} />
    </div>
  ) : (
    <div className="diff-error-empty" />
  )
  return (
    <HeightObserver className="diff-page-container">
      <ErrorBoundary fallback={currentVersion} resetKey={versions} reportType="MemoDiffFailed">
        <DiffComparison key={versions} {...{ prevSnapshot, snapshot, currentStateBase64 }} />
      </ErrorBoundary>
    </HeightObserver>
  )
}
