import type { EditorView } from '@tiptap/pm/view'

/** Both ends of what the browser shows as selected. */
type PageSelection = Pick<Selection, 'anchorNode' | 'anchorOffset' | 'focusNode' | 'focusOffset'>

/**
 * The browser's selection as the editor's own page part has it. Inside a shadow root, the document's selection ends at
 * the element around it.
 */
export function pageSelection({ root }: EditorView): PageSelection | null {
  if (!(root instanceof ShadowRoot)) return root.getSelection()
  // Chromium alone answers in the shadow root itself.
  if ('getSelection' in root) return (root as unknown as Document).getSelection()
  const range = document.getSelection()?.getComposedRanges?.({ shadowRoots: [root] })[0]
  return (
    (range && {
      anchorNode: range.startContainer,
      anchorOffset: range.startOffset,
      focusNode: range.endContainer,
      focusOffset: range.endOffset,
    }) ??
    null
  )
}
