import '../../app/features.ts'
import type { Editor } from '@tiptap/core'
import { PureEditorContent } from '@tiptap/react'
import { createRef } from 'react'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { pasteInto } from '../../tools/paste/testing/pasteInto.ts'
import { EMPTY_COMMENT } from '../threads/commentContent.ts'
import { CommentEditor } from './CommentEditor.tsx'
import { CommentInput } from './CommentInput.tsx'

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

test('what was written stays, and can be sent, when the editor fails', async () => {
  const editorRef = createRef<Editor>()
  const onSend = vi.fn(async () => true)
  const input = <CommentInput editorRef={editorRef} onSend={onSend} onSent={() => {}} />
  const page = await render(input)
  const editor = await vi.waitUntil(() => editorRef.current)
  editor.commands.insertContent('Why two?')
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(PureEditorContent.prototype, 'render').mockImplementation(() => {
    throw new Error('broken')
  })
  editor.commands.insertContent(' Or three?')
  await page.rerender(<CommentInput {...input.props} placeholder="Reply" />)
  await expect.element(page.getByText('Why two? Or three?')).toBeVisible()
  await page.getByRole('button', { name: 'Send' }).click()
  expect(JSON.stringify(onSend.mock.calls)).toContain('Why two? Or three?')
  vi.restoreAllMocks()
})
