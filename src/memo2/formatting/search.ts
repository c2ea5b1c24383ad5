import Inline from 'quill/blots/inline.js'
import Quill from 'quill/core.js'
import Delta from 'quill-delta'
import { SEARCH_MARK } from '../conversion/embeds.ts'

/** The format of found words. It is no part of the memo. */
export class SearchMark extends Inline {
  static override blotName = SEARCH_MARK
  static override className = SEARCH_MARK
  static override tagName = 'SPAN'

  static override formats(): boolean {
    return true
  }
}

/** Marks every occurrence of the keyword, whatever its case, instead of what was marked before. */
export function highlightMemoSearch(root: HTMLElement, keyword: string): void {
  clearMemoSearch(root)
  if (!keyword) return
  const pattern = new RegExp(keyword.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'gi')
  for (const editor of editorsIn(root)) markInEditor(editor, pattern)
  for (const text of textsOutsideEditors(root)) markInText(text, pattern)
}

/** Takes all marks away. */
export function clearMemoSearch(root: HTMLElement): void {
  for (const editor of editorsIn(root)) {
    const marks = new Delta()
    for (const { insert, attributes } of editor.editor.delta.ops) {
      const length = typeof insert === 'string' ? insert.length : 1
      marks.retain(length, attributes?.[SEARCH_MARK] ? { [SEARCH_MARK]: null } : undefined)
    }
    apply(editor, marks)
  }
  unwrapSearchMarks(root)
}

/** Turns marked elements back into text. */
export function unwrapSearchMarks(root: HTMLElement): void {
  for (const mark of root.querySelectorAll(`.${SEARCH_MARK}`)) {
    const parent = mark.parentNode!
    mark.replaceWith(...mark.childNodes)
    parent.normalize()
  }
}

/** The editor of the root and those of the notes in it. */
function editorsIn(root: HTMLElement): Quill[] {
  const containers = [root.closest('.ql-container'), ...root.querySelectorAll('.ql-container')]
  return containers.map(each => each && Quill.find(each)).filter(each => each instanceof Quill)
}

function markInEditor(editor: Quill, pattern: RegExp) {
  const marks = new Delta()
  for (const { insert } of editor.editor.delta.ops) {
    if (typeof insert !== 'string') {
      marks.retain(1)
      continue
    }
    let end = 0
    for (const match of insert.matchAll(pattern)) {
      marks.retain(match.index - end).retain(match[0].length, { [SEARCH_MARK]: true })
      end = match.index + match[0].length
    }
    marks.retain(insert.length - end)
  }
  apply(editor, marks)
}

function apply(editor: Quill, marks: Delta) {
  if (marks.chop().length()) editor.updateContents(marks, 'silent')
}

/** Texts that no editor looks after: those of memos in the older HTML form. */
function textsOutsideEditors(root: HTMLElement): Text[] {
  const hosts = root.closest('.ql-container') ? root.querySelectorAll('.memo-blot-blot') : [root]
  return [...hosts].flatMap(host => {
    const walker = document.createTreeWalker(host, NodeFilter.SHOW_TEXT)
    const texts: Text[] = []
    while (walker.nextNode()) texts.push(walker.currentNode as Text)
    return texts
  })
}

function markInText(text: Text, pattern: RegExp) {
  for (const match of [...text.data.matchAll(pattern)].reverse()) {
    const found = text.splitText(match.index)
    found.splitText(match[0].length)
    const mark = document.createElement('span')
    mark.className = SEARCH_MARK
    found.replaceWith(mark)
    mark.append(found)
  }
}
