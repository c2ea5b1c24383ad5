import { afterEach, expect, test } from 'vitest'
import { openTestContainer } from '../../testing/testContainer.ts'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { commentDrafts } from '../threads/commentDrafts.ts'
import { beginPendingComment, endPendingComments, getPendingComments } from '../threads/pendingComment.ts'
import { answerAnchorRequests } from './answerAnchorRequests.ts'

afterEach(endPendingComments)

test('when nothing is selected, the place of the last comment goes, unless something is written there', () => {
  const { emitted, send } = openTestContainer()
  const [memo] = openSharedMemo(1, '<p>one</p>').editors
  const end = answerAnchorRequests(memo)
  const begin = (anchorText: string) =>
    beginPendingComment({ anchor: { from: {}, to: {} } as never, anchorText })

  begin('written')
  commentDrafts.keep(getPendingComments()[0].id, {
    content: { type: 'doc', content: [{ type: 'text', text: 'half a sen' }] },
    attachments: [],
    uploadKey: 'key',
  })
  begin('empty')
  send('editor.comment.anchor.get', { requestId: '1' })
  expect(emitted.at(-1)?.payload).toEqual({ requestId: '1', anchor: null, anchorText: '' })
  expect(getPendingComments().map(({ anchorText }) => anchorText)).toEqual(['written'])
  end()
})
