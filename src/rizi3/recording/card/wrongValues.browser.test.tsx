/*
 * Checks that a card goes on being drawn when it holds values of the wrong kind. Every case first
 * shows a card with right values, then spoils some attributes, the shared document or both, waits
 * a few frames and opens each tab in turn. Drawn means that the card's body has an editor, a
 * paragraph or a list item in it.
 */
import { createRef } from 'react'
import { afterEach, expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import * as Y from 'yjs'
import { MemoContent } from '../../app/layout/MemoContent.tsx'
import { openSharedMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

/**
 * A node of an unknown type, and null where a node belongs.
 */
const wrongDocument = {
  type: 'doc',
  content: [{ type: 'unknown', content: [{ type: 'text', text: 'New' }] }, null],
}

test.each<[string, object, ((yDoc: Y.Doc) => void)?]>([
  ['a start that is no date', { recordStartTime: 1e20, recordEndTime: 'x' }],
  ['a summary that is no text', { summaryContent: 42, recordEndTime: 1 }],
  ['a summary that is no document', { summaryContentJSON: wrongDocument, recordEndTime: 1 }],
  ['notes that are no document', { notesContent: wrongDocument }],
  ['voices that are none', { speakerMatchList: [null, { speaker: 1 }], recordEndTime: 1 }],
  ['voices that are no list', { speakerMatchList: { length: 3 }, recordEndTime: 1 }],
  [
    'null among its sentences and recordings',
    { recordStartTime: 1, recordEndTime: 2 },
    yDoc => {
      yDoc.getMap('aiMeetingNotes').set('a', Y.Array.from([null, { code: 102, text: {} }]))
      yDoc.getMap('aiMeetingAudios').set('a', [null])
    },
  ],
  [
    'facts of the meeting that are none',
    {},
    yDoc =>
      yDoc.getMap('aiMeetingInfos').set('a', {
        meetingStartTime: 1e20,
        hostUser: { name: {} },
        attendees: [null, { name: 1 }],
      }),
  ],
])('a card with %s is drawn', async (_what, attributes, write) => {
  const { editors, copies } = openSharedMemo(1)
  const [editor] = editors
  const { view } = editor
  const content = { type: 'doc', content: [{ type: 'paragraph' }] }
  const right = { cardId: 'a', summaryContentJSON: content, notesContent: content }
  editor.commands.setContent({ type: 'doc', content: [{ type: 'aiMeetingNote', attrs: right }] })
  await render(<MemoContent editor={editor} ref={createRef()} />)
  const isDrawn = () => view.dom.querySelector('.meeting-body :is(.ProseMirror, p, li)') !== null
  // The right card must stand first, or the later check would prove nothing about the change.
  await expect.poll(isDrawn).toBe(true)
  // As when another client has written it.
  write?.(copies[0])
  // The card is at position 0. The wrong attributes come last and so replace the right ones of the
  // same name, while the cardId stays.
  view.dispatch(editor.state.tr.setNodeMarkup(0, undefined, { ...right, ...attributes }))
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  expect(isDrawn()).toBe(true)
  // A tab may show a value that the first view doesn't, so all are opened.
  for (const tab of view.dom.querySelectorAll<HTMLElement>('.meeting-card [role=tab]')) {
    tab.click()
    await expect.poll(() => tab.ariaSelected).toBe('true')
    expect(isDrawn()).toBe(true)
  }
})
