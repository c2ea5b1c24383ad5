import type { Editor } from '@tiptap/core'
import { ChevronsRight, MessageSquareText } from 'lucide-react'
import { memo, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { FrameProps } from '../../editing/features.ts'
import { revealFoldedPos } from '../../editing/headings/revealFoldedPos.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { keepFocus } from '../../ui/controls/keepFocus.ts'
import { getScrollerBounds } from '../../ui/scrolling/getScrollerBounds.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { openHighlight } from '../highlights/commentHighlights.ts'
import { extentOf, type LiveThread, useLiveThreads } from '../threads/liveThreads.ts'
import { type PendingComment, usePendingComments } from '../threads/pendingComment.ts'
import { CommentBubbles } from './CommentBubbles.tsx'
import { NewThread } from './NewThread.tsx'
import { HEADER_HEIGHT, scrollToCard } from './placeCards.ts'
import { selectThread, useRailState } from './railState.ts'
import styles from './SelectCommentRail.css?inline'
import { Thread } from './Thread.tsx'
import { useCardTops } from './useCardTops.ts'
import { useCommentSlotPositions } from './useCommentSlotPositions.ts'
import { useRailOverscroll } from './useRailOverscroll.ts'

addStyles(styles)

/** Below this width of the page, the rail covers the text instead of narrowing it. In px. */
const LEAST_WIDTH = 900

/** The comment threads beside the text, each at the height of its content. */
export function SelectCommentRail({ editor, scroller }: Pick<FrameProps, 'editor' | 'scroller'>) {
  const translate = useTranslate()
  const { live } = useLiveThreads()
  const { pending } = usePendingComments()
  const { selectedId, replyTo } = useRailState()
  const collapsed = useRailState(state => state.collapsed)
  const isNarrow = useIsNarrow(scroller)
  const isCollapsed = collapsed ?? isNarrow
  const [rail, setRail] = useState<HTMLElement | null>(null)

  const ids = [...live.map(({ thread }) => thread.id), ...pending.map(({ id }) => id)]
  const anchorTops = useCommentSlotPositions(editor, isCollapsed ? [] : ids, rail)
  const activeId = selectedId !== null && ids.includes(selectedId) ? selectedId : null
  const { watch, stackTop, stackBottom } = useCardTops(anchorTops, ids, activeId)
  const { offset, reset } = useRailOverscroll(rail, stackTop, stackBottom, !isCollapsed, HEADER_HEIGHT)

  useEffect(() => openHighlight(editor.view, activeId), [editor, activeId])
  // A new comment or a click on commented text must be seen. Afterwards a covered text comes back.
  useEffect(() => {
    reset()
    if (activeId || isNarrow) useRailState.setState({ collapsed: activeId ? false : null })
  }, [activeId, isNarrow, reset])

  // The open card stands beside its text, which may be out of sight: with many comments, cards stand far from theirs.
  const openTop = activeId === null ? undefined : anchorTops.get(activeId)
  const isPlaced = openTop !== undefined
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever scrolls on isn't brought back
  useEffect(() => {
    // A click on commented text opens its card, too. That text stays under the mouse.
    const card = rail?.querySelector<HTMLElement>('.memo-comment-slot.is-active')
    if (!isPlaced || !card || (activeId !== replyTo?.id && editor.view.hasFocus())) return
    const { scroller, ...view } = getScrollerBounds(rail!)
    const top = rail!.getBoundingClientRect().top + Math.max(openTop, HEADER_HEIGHT)
    scroller.scrollBy(0, scrollToCard({ top, height: card.offsetHeight }, view))
  }, [activeId, isPlaced, rail])

  // The cards move with each change of the text, and are the same then.
  const track = useMemo(() => {
    const slot = (id: string, content: LiveThread | PendingComment) => (
      <Slot key={id} id={id} content={content} editor={editor} watch={watch} isOpen={id === activeId} />
    )
    return (
      <div
        className="memo-comment-track"
        style={{ transform: offset ? `translateY(${-offset}px)` : undefined }}
      >
        {[...pending.map(each => slot(each.id, each)), ...live.map(each => slot(each.thread.id, each))]}
      </div>
    )
  }, [pending, live, editor, watch, activeId, offset])

  if (!ids.length) return null
  const title = translate('memo.comment.select.title')
  const looks = ['memo-comment-rail', isCollapsed && 'is-collapsed', isNarrow && 'is-floating']
  const frame = {
    ref: setRail,
    className: looks.filter(Boolean).join(' '),
    'data-select-comment-rail': '',
    'data-export-exclude': '',
    'aria-label': title,
    onMouseDown: keepFocus,
  }
  if (isCollapsed) {
    return (
      <aside {...frame}>
        <IconButton
          icon={MessageSquareText}
          label={title}
          onClick={() => useRailState.setState({ collapsed: false })}
        />
        <CommentBubbles
          editor={editor}
          layer={rail}
          onOpen={({ threadIds }) => openThread(editor, threadIds[0])}
        />
      </aside>
    )
  }
  return (
    <aside {...frame}>
      <header>
        {title} ({live.length})
        <IconButton
          icon={ChevronsRight}
          label={translate('common.collapse.label')}
          data-size="small"
          onClick={() => {
            selectThread(null)
            useRailState.setState({ collapsed: true })
          }}
        />
      </header>
      {track}
    </aside>
  )
}

interface SlotProps {
  id: string
  editor: Editor
  watch: ReturnType<typeof useCardTops>['watch']
  isOpen: boolean
  content: LiveThread | PendingComment
}

/** Where a card stands. There may be hundreds: they move without being drawn again. */
const Slot = memo(function Slot({ id, editor, watch, isOpen, content }: SlotProps) {
  const element = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => watch(id, element.current!), [watch, id])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the buttons inside are reached by the keyboard
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div
      ref={element}
      data-slot-id={id}
      className={`memo-comment-slot ${isOpen ? 'is-active' : ''}`}
      onClick={() => openThread(editor, id)}
    >
      {'thread' in content ? <Thread live={content} isOpen={isOpen} /> : <NewThread comment={content} />}
    </div>
  )
})

function useIsNarrow(scroller: FrameProps['scroller']): boolean {
  const [isNarrow, setNarrow] = useState(false)
  useEffect(() => {
    const element = scroller.current
    if (!element) return
    const observer = new ResizeObserver(() => setNarrow(element.clientWidth < LEAST_WIDTH))
    observer.observe(element)
    return () => observer.disconnect()
  }, [scroller])
  return isNarrow
}

/** Opens a thread and brings its content into sight. */
function openThread(editor: Editor, id: string) {
  if (useRailState.getState().selectedId === id) return
  selectThread(id)
  const extent = extentOf(id)
  if (extent) revealFoldedPos(editor, extent.from)
}
