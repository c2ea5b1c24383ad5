import { autoUpdate, FloatingPortal, flip, offset, shift, useFloating } from '@floating-ui/react'
import type { Editor } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import { RectangleHorizontal, Type } from 'lucide-react'
import { Fragment, useEffect, useLayoutEffect, useReducer } from 'react'
import { useCommentAvailable } from '../../collab/anchors/commentServices.ts'
import { useEditorEditable } from '../../editing/focus/followEditable.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Separator } from '../../ui/controls/Separator.tsx'
import { Toolbar } from '../../ui/controls/Toolbar.tsx'
import { overlayLayer } from '../../ui/overlays/overlayLayer.ts'
import { getCardElementPos, watchCardToolbarActions } from '../cards/cardElement.ts'
import { useCardContextCapabilities } from '../cards/cardMenuHooks.ts'
import { setMessageLinkDisplayModeAt } from '../messageLink/messageLinkBlot.ts'
import { cardEntries, runCardEntry } from './runCardEntry.ts'
import { useHoveredCard } from './useHoveredCard.ts'

/** Floats above the card under the pointer, with what can be done with it. */
export function BlockHoverToolbar({ editor }: { editor: Editor }) {
  const translate = useTranslate()
  const { card, keep, hide, hideLater } = useHoveredCard(editor)
  useEditorEditable(editor)
  useCommentAvailable(editor)
  const { canChangeStyle } = useCardContextCapabilities(editor)
  const { refs, floatingStyles } = useFloating({
    placement: 'top',
    whileElementsMounted: autoUpdate,
    middleware: [offset(8), flip(), shift({ padding: 8 })],
  })
  useLayoutEffect(() => {
    if (!card) return
    refs.setPositionReference({
      contextElement: card,
      // A card may be wider than what it shows, and draw that anew.
      getBoundingClientRect: () =>
        (card.querySelector('[data-drag-preview]') ?? card).getBoundingClientRect(),
    })
  }, [card, refs])
  const [, drawAgain] = useReducer((count: number) => count + 1, 0)
  useEffect(() => (card ? watchCardToolbarActions(card, drawAgain) : undefined), [card])
  // Drawn anew when the card's attributes change.
  const attributes = useEditorState({
    editor,
    selector: () => {
      const position = card?.isConnected ? getCardElementPos(editor, card) : null
      return position === null ? null : (editor.state.doc.nodeAt(position)?.attrs ?? null)
    },
  })
  if (!card || !attributes) return null

  const isMessageLink = card.dataset.blockToolbar === 'messageLinkBlot'
  const entries = cardEntries(editor, card)
  if (isMessageLink ? !canChangeStyle : !entries.length) return null
  const align = ['center', 'right'].includes(attributes.align) ? attributes.align : 'left'
  const isParted = (action: string, at: number) =>
    (at > 0 || isMessageLink) &&
    (action === 'comment' || (action === 'caption' && card.dataset.blockToolbar === 'image'))
  return (
    <FloatingPortal root={overlayLayer()}>
      <Toolbar
        ref={refs.setFloating}
        aria-label={translate('memo.card.toolbar')}
        className={isMessageLink ? 'blk-toolbar blk-toolbar--message-link' : 'blk-toolbar'}
        style={floatingStyles}
        data-export-exclude=""
        // React calls onMouseEnter before the page around the memo gets its mouseleave, which hides the toolbar.
        onMouseOver={keep}
        onMouseLeave={hideLater}
      >
        {isMessageLink && (
          <MessageLinkDisplaySwitch editor={editor} mode={attributes.displayMode} card={card} />
        )}
        {entries.map(({ action, labelKey, Icon, danger }, at) => (
          <Fragment key={action}>
            {isParted(action, at) && <Separator className="blk-toolbar-sep" />}
            <IconButton
              icon={Icon}
              label={translate(labelKey)}
              className={`blk-toolbar-btn ${danger ? 'blk-toolbar-btn--danger is-destructive' : ''}`}
              {...(action.startsWith('align-') && pressed(action === `align-${align}`))}
              onClick={() => {
                if (runCardEntry(editor, card, action)) hide()
              }}
            />
          </Fragment>
        ))}
      </Toolbar>
    </FloatingPortal>
  )
}

const MODES = [
  { mode: 'title', icon: Type, text: 'memo.message.link.title' },
  { mode: 'card', icon: RectangleHorizontal, text: 'memo.message.link.card' },
] as const

/** Switches a message-link card between one line and the whole card. */
function MessageLinkDisplaySwitch({
  editor,
  mode,
  card,
}: {
  editor: Editor
  mode: string
  card: HTMLElement
}) {
  const translate = useTranslate()
  return MODES.map(each => (
    <IconButton
      key={each.mode}
      icon={each.icon}
      label={translate(each.text)}
      className="blk-toolbar-btn"
      {...pressed(each.mode === mode)}
      onClick={() => {
        const position = getCardElementPos(editor, card)
        if (position !== null) setMessageLinkDisplayModeAt(editor, position, each.mode)
      }}
    />
  ))
}

function pressed(isPressed: boolean) {
  return { 'aria-pressed': isPressed, 'data-active-state': isPressed ? ('on' as const) : ('off' as const) }
}
