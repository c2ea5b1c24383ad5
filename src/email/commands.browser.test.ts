import { beforeEach, expect, test, vi } from 'vitest'
import type { PageBridge } from '../bridge/messages.ts'
import { dispatchEmailCommand } from './commands.ts'
import { EmailEditor } from './emailEditor.ts'

let editor: EmailEditor
const sendResponse = vi.fn<PageBridge['sendResponse']>()

beforeEach(() => {
  sendResponse.mockClear()
  window.vesk = { sendResponse } as unknown as PageBridge
  editor = new EmailEditor({ 'height-change': () => {}, 'change-cursor-top': () => {} })
  document.body.replaceChildren(editor.element)
})

function send(cmdId: number, params?: Record<string, unknown>) {
  dispatchEmailCommand({ id: 'a', type: 0, cmdId, params }, editor)
  return sendResponse.mock.lastCall?.[0]
}

const isEditable = () => editor.element.querySelector('[contenteditable=true]') !== null

test('shows a mail for reading, else for editing, and answers with its HTML or text', () => {
  send(2000, { content: '<p>a</p><p>b</p>' })
  expect(isEditable()).toBe(false)
  expect(send(2001, { type: null })).toEqual({
    cmdId: 2001,
    id: 'a',
    res: { code: 0, type: 'html', content: '<p>a</p><p>b</p>' },
  })
  expect(send(2001, { type: 'text' })!.res).toEqual({ code: 0, type: 'text', content: 'a\n\nb' })
  send(2002, { mode: 'edit' })
  expect(isEditable()).toBe(true)
  send(2010)
  expect(send(2001)!.res!.content).toBe('')
})

test('puts the caret above the answered mail when that is asked for with true alone', () => {
  const answered = { content: '<p>old</p>', replyHeader: 'From: Bo <bo@a.test>' }
  send(2003, { ...answered, needFocusCursor: true })
  expect(getSelection()!.focusNode).toBe(editor.element.firstElementChild!.firstElementChild)
  expect(editor.getTextContent().trim()).toBe('From: Bo <bo@a.test>\n\nold')
  getSelection()!.removeAllRanges()
  send(2003, { ...answered, needFocusCursor: 'true', replyContent: 'new' })
  expect(getSelection()!.rangeCount).toBe(0)
  expect(editor.getTextContent()).toMatch(/^new/)
})

test('composes a reply without showing it', () => {
  const parts = {
    replyContent: 'a <b> &amp; c',
    replyHeader: '<div>From: Bo</div>',
    content: '<style>p{}</style><p> old <br> mail</p>',
  }
  const html = send(2004, parts)!.res!.content as string
  expect(html).toMatch(/a &lt;b&gt; &amp;amp; c.*<div>From: Bo<\/div>.*<p> old <br> mail<\/p>/)
  expect(send(2004, { ...parts, type: 'text' })!.res).toEqual({
    code: 0,
    type: 'text',
    content: 'a <b> &amp; cFrom: Booldmail',
  })
  expect(editor.getHtmlContent()).toBe('')
})

test.each([2005, 2006, 2007, 2009, 2099])('gives no answer to %i without anything to say', cmdId => {
  expect(send(cmdId)).toBeUndefined()
})
