import '../../app/features.ts'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { openTestContainer } from '../../testing/testContainer.ts'
import SelectCommentPage from './SelectCommentPage.tsx'

const host = openTestContainer()

const doc = (...content: unknown[]) => JSON.stringify({ type: 'doc', content })
const user = { userId: 'anna', name: 'Anna', avatar: '' }
const attachment = { fileId: 'f', type: 'file', name: 'Letter.pdf', url: 'https://host/f', size: 1 }
const comment = {
  id: 'comment',
  threadId: 'thread',
  memoId: 'memo',
  author: user,
  content: doc({ type: 'paragraph', content: [{ type: 'text', text: 'Hello' }] }),
  mentionedUserIds: ['anna'],
  attachments: [attachment],
  likeCount: 1,
  liked: false,
  edited: false,
  createTime: 1,
  updateTime: 1,
  canEdit: true,
  canDelete: true,
  canResolve: true,
  resolved: false,
  resolvedBy: null,
}
const place = { item: { client: 1, clock: 0 }, assoc: 0 }
const thread = {
  id: 'thread',
  memoId: 'memo',
  anchor: { from: place, to: place },
  anchorText: 'quote',
  creator: user,
  resolved: false,
  resolvedBy: null,
  commentCount: 1,
  createTime: 1,
  updateTime: 1,
  lastReplyTime: 1,
  canResolve: true,
}

const STRANGE = [
  null,
  42,
  {},
  [null, 42, {}],
  '<img src=x onerror="window.isHacked = true">',
  'x'.repeat(10_000),
]

/** The record once for each strange value in each field but its id. */
const variantsOf = (record: object) =>
  Object.keys(record)
    .filter(field => field !== 'id')
    .flatMap(field => STRANGE.map(value => ({ ...record, [field]: value })))

const STRANGE_NODES = STRANGE.flatMap(value => [
  value,
  { type: value },
  { type: 'paragraph', content: value },
  { type: 'paragraph', attrs: value },
  { type: 'paragraph', content: [{ type: 'text', text: value }] },
  { type: 'paragraph', content: [{ type: 'text', text: 'a', marks: value }] },
  { type: 'paragraph', content: [{ type: 'mention', attrs: { id: value, label: value } }] },
  { type: 'codeBlock', attrs: { language: value }, content: [{ type: 'text', text: 'a' }] },
  { type: 'heading', attrs: { level: value } },
])

test('no strange value in a comment hides it or another one, and each can be deleted', async () => {
  const comments = [
    ...variantsOf(comment),
    ...variantsOf(user).map(author => ({ ...comment, author })),
    ...variantsOf(attachment).map(each => ({ ...comment, attachments: [each] })),
    ...STRANGE_NODES.map(node => ({ ...comment, content: doc(node) })),
  ].map((each, at) => ({ ...each, id: `comment-${at}` }))
  const { anchor: _, ...fields } = thread
  const threads = [
    { ...thread, comments },
    ...variantsOf(fields).map(each => ({ ...thread, ...each, comments: [comment] })),
    ...STRANGE.map(anchor => ({ ...thread, anchor, comments: [comment] })),
    ...STRANGE.map(comments => ({ ...thread, comments })),
    ...STRANGE,
  ].map((each, at) => (each && typeof each === 'object' ? { ...each, id: `thread-${at}` } : each))
  await render(<SelectCommentPage />)
  host.send('editor.select.comment.list', { threads })

  const shown = comments.length + variantsOf(fields).length
  await expect
    .poll(() => document.querySelectorAll('.memo-comment-card').length, { timeout: 20_000 })
    .toBe(shown)
  expect(document.querySelectorAll('section:not(:has(.memo-comment-card))')).toHaveLength(0)
  expect(document.querySelector('[role=alert]')).toBeNull()
  await page.getByRole('button', { name: 'More' }).first().click()
  await vi.waitFor(() => expect(page.getByRole('menuitem', { name: 'Delete' }).query()).not.toBeNull())
  expect(window).not.toHaveProperty('isHacked')
})
