import '../../app/features.ts'
import type { Editor } from '@tiptap/core'
import { createRef } from 'react'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { pasteInto } from '../../tools/paste/testing/pasteInto.ts'
import { EMPTY_COMMENT } from '../threads/commentContent.ts'
import { CommentEditor } from './CommentEditor.tsx'

test('words from an office program are pasted as such, and a picture alone is attached', async () => {
  const editorRef = createRef<Editor>()
  const attach = vi.fn()
  await render(<CommentEditor content={EMPTY_COMMENT} editorRef={editorRef} onAttachmentDrop={attach} />)
  const editor = await vi.waitUntil(() => editorRef.current)
  const picture = new File([], 'image.png')
  pasteInto(editor, { 'text/html': '<b>Rent</b> 1200' }, [picture])
  expect([editor.getText(), attach.mock.calls]).toEqual(['Rent 1200', []])
  pasteInto(editor, {}, [picture])
  expect(attach).toHaveBeenCalledTimes(1)
})
