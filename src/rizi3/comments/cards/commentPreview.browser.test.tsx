import '../../app/features.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { readComment } from '../threads/readComments.ts'
import { CommentCard } from './CommentCard.tsx'
import { CommentPreview } from './CommentPreview.tsx'
import { getCommentSelectionMarkdown } from './commentSelectionMarkdown.ts'

const line = (...content: object[]) => ({ type: 'paragraph', content })
const text = (text: string, ...marks: string[]) => ({
  type: 'text',
  text,
  marks: marks.map(type => ({ type })),
})

const show = (...content: object[]) => render(<CommentPreview content={{ type: 'doc', content }} />)

test('a comment is read with the words of what only newer builds know', async () => {
  const hologram = { type: 'hologram', attrs: { title: 'Plan' } }
  const { container } = await show(line(text('See ', 'glowing'), hologram), hologram)
  expect([...container.querySelectorAll('p')].map(({ textContent }) => textContent)).toEqual([
    'See Plan',
    'Plan',
  ])
})

test('a formula is typeset', async () => {
  const { container } = await show({ type: 'katexBlock', attrs: { text: 'x^2' } })
  await vi.waitUntil(() => container.querySelector('[data-katex-block-scroll] .katex'), 10_000)
})

test('selected words of a comment are Markdown, beyond it plain text', async () => {
  const { container: first } = await show(line(text('one '), text('two', 'bold')), line(text('three')))
  const { container: second } = await show(line(text('four')))
  const [start, end] = [first, second].map(each => each.querySelector('p')!)
  const select = (from: Node, to: Node) => {
    document.getSelection()!.setBaseAndExtent(from, 0, to, to.childNodes.length)
    return getCommentSelectionMarkdown()
  }
  expect(select(start, start)).toBe('one **two**')
  expect(select(start, end)).toMatch(/^one two\s+three\s+four$/)
  const outside = document.body.appendChild(document.createElement('p'))
  outside.textContent = 'five'
  expect(select(outside, outside)).toBeNull()
  document.getSelection()!.removeAllRanges()
  expect(getCommentSelectionMarkdown()).toBeNull()
})

test('the time of a comment stays true while the page is open', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const comment = readComment({ id: 'comment', createTime: Date.now() })!
  const act = vi.fn()
  const actions = { onActivate: act, onDelete: act, onCancel: act, onSend: act, onLike: act }
  const { container } = await render(
    <CommentCard comment={comment} {...actions} onReply={act} onResolve={act} />,
  )
  const time = () => container.querySelector('.memo-comment-time')!.textContent
  expect(time()).toMatch('Just now')
  vi.advanceTimersByTime(10 * 60_000)
  await expect.poll(time).toMatch('10 minutes ago')
})
