import '../../app/features.ts'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { openTestContainer } from '../../testing/testContainer.ts'
import CommentEditorPage from './CommentEditorPage.tsx'

const host = openTestContainer()
let answer: ((answer: object) => void) | undefined
host.container.request = () =>
  new Promise(answered => {
    answer = answered
  })

const doc = (text: string) => ({
  type: 'doc',
  content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
})
const open = (type: string, request: object = {}) =>
  host.send('editor.comment.open.input', { type, id: '', attachments: [], nodeId: 'n', ...request })
const editor = () => document.querySelector<HTMLElement>('.comment-editor-content')
const shows = (text: string) => expect.poll(() => editor()?.textContent).toBe(text)

async function write(text: string) {
  await vi.waitUntil(editor)
  await userEvent.click(editor()!)
  await userEvent.keyboard(text)
}

/** Leaves the request without an answer. */
async function send() {
  answer = undefined
  await userEvent.click(page.getByRole('button', { name: 'Send' }))
  await vi.waitUntil(() => answer)
}

test('an unfinished comment on the memo comes back after another one, and a sent one does not', async () => {
  await render(<CommentEditorPage />)
  open('create')
  await shows('')
  await write('half')
  open('edit', { id: 'c', content: doc('stored') })
  await shows('stored')
  open('create')
  await shows('half')

  await send()
  open('create')
  await shows('')
  await write('next')
  answer!({ code: 0, msg: '', data: { id: 'new' } })
  await expect
    .poll(() => host.emitted.at(-1))
    .toEqual({ event: 'editor.comment.editor.cancel', payload: { id: 'new', _source: undefined } })
  await shows('next')
})

test('what is written while a comment is on its way stays for the next one', async () => {
  await render(<CommentEditorPage />)
  open('create')
  await shows('')
  await write('first')
  await send()
  await userEvent.keyboard('{Enter}second')
  answer!({ code: 0, msg: '', data: { id: 'new' } })
  await shows('second')
  await send()
  answer!({ code: 0, msg: '', data: { id: 'next' } })
  await shows('')
})

test.each([
  ['the memo', {}],
  ['text', { editorType: 'select', anchor: { from: {}, to: {} } }],
])(
  'a comment on %s that could not be sent while the next one is written comes back',
  async (_on, request) => {
    await render(<CommentEditorPage />)
    open('create', request)
    await shows('')
    await write('lost?')
    await send()
    open('edit', { id: 'c', content: doc('stored') })
    await shows('stored')
    answer!({ code: 500, msg: '', data: null })
    await expect.poll(() => host.emitted.at(-1)?.event).toBe('editor.show.toast')
    open('create', request)
    await shows('lost?')
  },
)
