import type { Editor } from '@tiptap/core'
import { answerHost, outlineForHost } from './questions.ts'
import { scrollToHeading } from './scrolling.ts'

/** What hosts call in the page to try an open memo, and people who look for a fault. */
const selfTests = (editor: Editor) => ({
  editor,
  __memoOutline() {
    const outline = outlineForHost(editor)
    console.log('[__memoOutline]', outline)
    return outline
  },
  __memoScrollToHeading: (id: string) => scrollToHeading(editor, id),
  __memoOutlinePull: (requestId = 'self-test') => answerHost('editor.outline.get', { requestId }),
})

declare global {
  interface Window extends Partial<ReturnType<typeof selfTests>> {}
}

/** Offers them until the returned function is called. */
export function offerSelfTests(editor: Editor): () => void {
  const offered = selfTests(editor)
  Object.assign(window, offered)
  return () => {
    if (window.editor === editor) for (const name in offered) delete window[name as keyof typeof offered]
  }
}
