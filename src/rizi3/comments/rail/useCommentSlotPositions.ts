import type { Editor } from '@tiptap/core'
import { useCallback, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { isSameList } from '../../../common/isSameList.ts'
import { visiblePosForFolded } from '../../editing/headings/visiblePosForFolded.ts'
import { extentOf, useLiveThreads } from '../threads/liveThreads.ts'
import { type MeasuredPlaces, measurePlaces } from './measurePlaces.ts'

/**
 * How far below the top of the container the content of each comment stands, by id. Measured anew when the comments
 * change or something changes its size, not with every key.
 */
export function useCommentSlotPositions(
  editor: Editor,
  ids: readonly string[],
  container: HTMLElement | null,
): ReadonlyMap<string, number> {
  const [tops, setTops] = useState<ReadonlyMap<string, number>>(new Map())
  const latestIds = useRef(ids)
  latestIds.current = ids
  const last = useRef<MeasuredPlaces>(null)

  const measure = useCallback(() => {
    if (!container || editor.isDestroyed) return
    const start = container.getBoundingClientRect().top
    const positions = latestIds.current.flatMap(id => {
      const extent = extentOf(id)
      return extent ? { id, from: extent.from } : []
    })
    positions.sort((one, other) => one.from - other.from)
    const { state, view } = editor
    const page = { doc: state.doc, width: view.dom.offsetWidth }
    last.current = measurePlaces(positions, page, last.current, from => {
      try {
        return view.coordsAtPos(visiblePosForFolded(editor, from)).top - start
      } catch {
        // The block isn't drawn yet.
        return null
      }
    })
    const measured = [...last.current.places].map(([id, { top }]) => [id, Math.round(top)] as const)
    setTops(before => (isEqualJson([...before], measured) ? before : new Map(measured)))
  }, [editor, container])

  useEffect(() => {
    if (!container) return
    let frame = 0
    const measureSoon = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(measure)
    }
    // A short memo fills the page: its text moves without changing its size.
    let lastTop = 0
    let lastHeight: number | undefined
    let look = 0
    const followText = () => {
      cancelAnimationFrame(look)
      // Not at once: each key would wait for the layout.
      look = requestAnimationFrame(() => {
        if (editor.isDestroyed) return
        const { lastElementChild, offsetHeight } = editor.view.dom
        const top = lastElementChild instanceof HTMLElement ? lastElementChild.offsetTop : 0
        // The observer below tells of another size.
        if (top !== lastTop && offsetHeight === (lastHeight ?? offsetHeight)) measureSoon()
        lastTop = top
        lastHeight = offsetHeight
      })
    }
    // The cards move in the same picture as the text.
    const observer = new ResizeObserver(() => flushSync(measure))
    for (const element of [editor.view.dom, container]) observer.observe(element)
    window.addEventListener('resize', measureSoon)
    editor.on('update', followText)
    return () => {
      cancelAnimationFrame(frame)
      cancelAnimationFrame(look)
      observer.disconnect()
      window.removeEventListener('resize', measureSoon)
      editor.off('update', followText)
    }
  }, [editor, container, measure])

  // A block that is dragged elsewhere keeps its size, and gives its comments new anchors.
  const anchors = useRef<readonly unknown[]>([])
  const current = useLiveThreads(state => state.live).map(({ thread }) => thread.anchor)
  if (!isSameList(current, anchors.current)) anchors.current = current
  const key = ids.join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the ids are read through the ref
  useEffect(() => {
    const frame = requestAnimationFrame(measure)
    return () => cancelAnimationFrame(frame)
  }, [key, anchors.current, measure])
  return tops
}
