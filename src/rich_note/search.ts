import { noteRoot } from './noteRoot.ts'
import { wrapMatches } from './wrapMatches.ts'

const MARK = 'span.match'

/**
 * Marks every occurrence of each searched word; an empty text takes the marks away. Edits made meanwhile stay, so
 * there is nothing to do for the end of a search beyond that.
 */
export function handleSearch(searchValue: string | null) {
  unwrapMarks(noteRoot())
  const words = (searchValue ?? '').trim().split(/\s+/).filter(Boolean)
  if (!words.length) return
  const pattern = new RegExp(words.map(escapePattern).join('|'), 'gi')
  wrapMatches(noteRoot(), pattern, () => {
    const mark = document.createElement('span')
    mark.className = 'match'
    return mark
  })
}

/** Takes the search marks away and leaves what stands in them, with the caret where it is. */
export function unwrapMarks(root: ParentNode & Node) {
  const marks = root.querySelectorAll(MARK)
  if (!marks.length) return
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = getSelection() ?? {}
  for (const mark of marks) mark.replaceWith(...mark.childNodes)
  const isSelectionHere = anchorNode && focusNode && root.contains(anchorNode) && root.contains(focusNode)
  if (isSelectionHere) getSelection()!.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset)
  root.normalize()
}

function escapePattern(word: string): string {
  return word.replace(/[-[\]{}()*+!<=:?.\\^$|#,]/g, '\\$&')
}
