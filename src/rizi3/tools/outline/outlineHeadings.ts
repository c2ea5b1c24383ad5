import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { useEffect, useState } from 'react'
import { isEqualJson } from '../../../common/isEqualJson.ts'
import { plainText } from '../../editing/content/leafText.ts'

export interface OutlineHeading {
  /** Its block id, or one made of its position where an earlier heading has the same. */
  id: string
  level: number
  text: string
  /** Its distance from the top of the viewport in px; 0 where it can't be seen at all, as in a folded section. */
  top: number
}

/** The headings that have text, also those in quotes, lists and columns. */
export function findOutlineHeadings(doc: Node): (Omit<OutlineHeading, 'top'> & { pos: number })[] {
  const headings: ReturnType<typeof findOutlineHeadings> = []
  const taken = new Set<string>()
  doc.descendants((node, pos) => {
    if (node.type.name !== 'heading') return !node.isTextblock
    const text = plainText(node.content).trim()
    if (!text) return false
    const { id: blockId, level = 1 } = node.attrs
    const id = blockId && !taken.has(blockId) ? blockId : `h-${pos}`
    taken.add(id)
    headings.push({ id, level, text, pos })
    return false
  })
  return headings
}

/** What the outline shows. Without the positions: with those, each letter above would have all rows drawn anew. */
function collectOutlineHeadings({ state, view }: Editor): OutlineHeading[] {
  // All at once: each change of the page in between would have the browser lay it out again.
  return findOutlineHeadings(state.doc).map(({ pos, ...heading }) => {
    const element = view.nodeDOM(pos)
    const box = element instanceof Element ? element.getBoundingClientRect() : null
    return { ...heading, top: box?.height ? box.top : 0 }
  })
}

/** How long the memo rests before its headings are read again, in ms. */
const REFRESH_DELAY = 300

/** The headings, read again after a pause in the writing and whenever the text has another height. */
export function useOutlineHeadings(editor: Editor | null): readonly OutlineHeading[] {
  const [headings, setHeadings] = useState<readonly OutlineHeading[]>([])
  useEffect(() => {
    if (!editor) return setHeadings([])
    let timer: ReturnType<typeof setTimeout>
    const collect = () => {
      if (editor.isDestroyed) return
      if (editor.view.composing) return later()
      const found = collectOutlineHeadings(editor)
      setHeadings(before => (isEqualJson(before, found) ? before : found))
    }
    const later = () => {
      clearTimeout(timer)
      timer = setTimeout(collect, REFRESH_DELAY)
    }
    // Folding a section and the arrival of a picture change no text. It also calls back once the memo has been laid out.
    const observer = new ResizeObserver(later)
    observer.observe(editor.view.dom)
    editor.on('update', later)
    return () => {
      clearTimeout(timer)
      observer.disconnect()
      editor.off('update', later)
    }
  }, [editor])
  return headings
}
