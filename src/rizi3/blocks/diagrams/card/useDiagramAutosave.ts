import { useCallback, useEffect, useRef, useState } from 'react'
import { beforeLeaving } from '../../../editing/focus/beforeLeaving.ts'
import type { CodeDiagramData } from '../source/sidecar.ts'

const SAVE_DELAY = 800
const SAVING_SHOWN = 300
const SAVED_SHOWN = 1500

export type SaveStatus = 'idle' | 'dirty' | 'saving' | 'saved'

interface AutosaveOptions {
  enabled: boolean
  draft: CodeDiagramData
  /** The data that the draft was made of. It follows what others write. */
  baseline: CodeDiagramData
  /** Answers false when it couldn't be saved now: it is tried again. */
  onSave(data: CodeDiagramData): boolean
}

/** Saves a draft whenever its writer pauses, and at the latest when the memo or the page closes. */
export function useDiagramAutosave({ enabled, draft, baseline, onSave }: AutosaveOptions): {
  status: SaveStatus
  /** Saves at once, unchanged drafts only with `force`. Answers with what was saved. */
  flush(force?: boolean): CodeDiagramData | null
} {
  const [feedback, setFeedback] = useState<'saving' | 'saved' | null>(null)
  const isDirty = enabled && (draft.src !== baseline.src || draft.languageType !== baseline.languageType)
  const latest = useRef({ isDirty, draft, baseline, onSave })
  latest.current = { isDirty, draft, baseline, onSave }

  const flush = useCallback((force = false) => {
    const { isDirty, draft, baseline, onSave } = latest.current
    if (!force && !isDirty) return null
    const data = { ...draft, lastEditTime: Math.max(Date.now(), baseline.lastEditTime + 1) }
    latest.current.isDirty = false
    if (onSave(data)) return data
    latest.current.isDirty = isDirty
    return null
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the draft restarts the delay
  useEffect(() => {
    if (!isDirty) return undefined
    const timer = setInterval(() => flush() && setFeedback('saving'), SAVE_DELAY)
    return () => clearInterval(timer)
  }, [isDirty, draft, flush])

  useEffect(() => {
    if (!feedback) return undefined
    const isSaving = feedback === 'saving'
    const timer = setTimeout(
      () => setFeedback(isSaving ? 'saved' : null),
      isSaving ? SAVING_SHOWN : SAVED_SHOWN,
    )
    return () => clearTimeout(timer)
  }, [feedback])

  useEffect(() => {
    if (!enabled) return undefined
    const save = () => void flush()
    const stopListening = beforeLeaving.subscribe(save)
    return () => {
      stopListening()
      // The block may have been moved or deleted in the middle of somebody else's change.
      queueMicrotask(save)
    }
  }, [enabled, flush])

  return { status: enabled ? (feedback ?? (isDirty ? 'dirty' : 'idle')) : 'idle', flush }
}
