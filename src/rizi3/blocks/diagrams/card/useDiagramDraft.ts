import { type RefObject, useEffect, useLayoutEffect, useReducer, useRef } from 'react'
import { flushSync } from 'react-dom'
import { mergeText } from '../../../../common/mergeText.ts'
import type { CodeDiagramData } from '../source/sidecar.ts'
import { isSameData, type SharedDiagram } from '../source/useCodeDiagramData.ts'
import { useDiagramAutosave } from './useDiagramAutosave.ts'

interface DraftOptions extends SharedDiagram {
  enabled: boolean
  /** The element in which the draft is written. */
  element: RefObject<HTMLElement | null>
}

/** What is being written in the source of a diagram. It takes in what others write meanwhile, and saves itself. */
export function useDiagramDraft({ enabled, element, data, readData, saveData }: DraftOptions) {
  /** `seen` is what the draft was made of. */
  const edit = useRef({ draft: data, seen: data })
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const change = (next: Partial<typeof edit.current>) => {
    edit.current = { ...edit.current, ...next }
    redraw()
  }
  const { draft, seen } = edit.current
  const autosave = useDiagramAutosave({
    enabled,
    draft,
    baseline: seen,
    onSave(saved) {
      const { seen: before } = edit.current
      // First: the shared source tells of its change at once.
      edit.current.seen = saved
      const isSaved = saveData(saved, before)
      if (!isSaved) edit.current.seen = before
      return isSaved
    },
  })

  const isComposing = useRef(false)
  const takeIn = () => {
    const { draft, seen } = edit.current
    // Not what was drawn last: a draft that was saved since then would lose what it had gained.
    const now = readData()
    if (isComposing.current || isSameData(seen, now)) return
    change({ seen: now, draft: merge(seen, draft, now) })
  }
  const latest = useRef(takeIn)
  latest.current = takeIn
  // The field must show the merged draft before the next key press: that replaces the draft with what the field holds. React
  // renders at once what a layout effect changes, but leaves room for key presses after other effects.
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever the shared source changes
  useLayoutEffect(() => {
    if (enabled) latest.current()
  }, [enabled, data])

  useEffect(() => {
    const field = element.current
    if (!enabled || !field) return undefined
    const begin = () => {
      isComposing.current = true
    }
    const end = () => {
      isComposing.current = false
      // The field reports the composed text after this event.
      setTimeout(() => flushSync(() => latest.current()))
    }
    field.addEventListener('compositionstart', begin)
    field.addEventListener('compositionend', end)
    return () => {
      field.removeEventListener('compositionstart', begin)
      field.removeEventListener('compositionend', end)
      isComposing.current = false
    }
  }, [enabled, element])

  return {
    ...autosave,
    draft,
    setSource: (src: string) => change({ draft: { ...edit.current.draft, src } }),
    /** Begins with what is shared now. */
    start() {
      const now = readData()
      change({ draft: now, seen: now })
    },
  }
}

function merge(seen: CodeDiagramData, mine: CodeDiagramData, theirs: CodeDiagramData): CodeDiagramData {
  return {
    ...theirs,
    src: mergeText(seen.src, mine.src, theirs.src),
    languageType: mine.languageType === seen.languageType ? theirs.languageType : mine.languageType,
  }
}
