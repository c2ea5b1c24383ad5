import type { Editor } from '@tiptap/core'
import { useTranslate } from '../../shell/i18n.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { useLiveThreads } from '../threads/liveThreads.ts'
import styles from './CommentBubbles.css?inline'
import { useCommentSlotPositions } from './useCommentSlotPositions.ts'

addStyles(styles)

/** Threads that begin closer together than this share a bubble, in px. */
export const BUBBLE_GROUP_DISTANCE = 28

export interface BubbleGroup {
  /** Its top in the element that holds the bubbles. */
  y: number
  /** How many comments the threads have together. */
  count: number
  threadIds: string[]
}

export function groupCommentBubbles(
  threads: readonly { id: string; y: number; count: number }[],
): BubbleGroup[] {
  const groups: BubbleGroup[] = []
  for (const { id, y, count } of [...threads].sort((one, other) => one.y - other.y)) {
    const group = groups.at(-1)
    if (!group || y - group.y >= BUBBLE_GROUP_DISTANCE) groups.push({ y, count, threadIds: [id] })
    else {
      group.count += count
      group.threadIds.push(id)
    }
  }
  return groups
}

export const formatBubbleCount = (count: number) => (count > 99 ? '99+' : String(count))

interface CommentBubblesProps {
  editor: Editor
  /** The element in which the bubbles stand. */
  layer: HTMLElement | null
  onOpen(group: BubbleGroup): void
}

/** The numbers of comments beside the text, where there is no room for the comments themselves. */
export function CommentBubbles({ editor, layer, onOpen }: CommentBubblesProps) {
  const translate = useTranslate()
  const { live } = useLiveThreads()
  const tops = useCommentSlotPositions(
    editor,
    live.map(({ thread }) => thread.id),
    layer,
  )
  const threads = live.flatMap(({ thread: { id, commentCount: count } }) => {
    const y = tops.get(id)
    return y === undefined ? [] : { id, y, count }
  })
  return groupCommentBubbles(threads).map(group => (
    <button
      key={group.threadIds[0]}
      type="button"
      className="memo-comment-bubble"
      style={{ top: group.y }}
      aria-label={`${translate('memo.comment.select.title')} (${group.count})`}
      onClick={() => onOpen(group)}
    >
      {formatBubbleCount(group.count)}
    </button>
  ))
}
