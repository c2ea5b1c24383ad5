import type { Editor } from '@tiptap/core'
import { type RefObject, useCallback, useEffect, useRef, useSyncExternalStore } from 'react'
import { followCardContext, getCardContextCapabilities } from './cardCapabilities.ts'
import {
  attachCardMenuHost,
  type CardMenuHostOptions,
  isCardMenuHost,
  listenForLongPress,
  offersCardMenu,
  openCardMenu,
} from './cardMenu.ts'

type GetPos = () => number | undefined

/** What a value says of the cards of an editor now. The component draws again when that changes. */
function useCardContext<Value extends string | boolean>(editor: Editor, read: () => Value): Value {
  const subscribe = useCallback((changed: () => void) => followCardContext(editor, changed), [editor])
  return useSyncExternalStore(subscribe, read)
}

/** `getCardContextCapabilities` for components. */
export function useCardContextCapabilities(editor: Editor): ReturnType<typeof getCardContextCapabilities> {
  return JSON.parse(useCardContext(editor, () => JSON.stringify(getCardContextCapabilities(editor))))
}

type HostOptions = Omit<CardMenuHostOptions, 'card' | 'isEnabled'> & { enabled: boolean }

/** Lets a long press on a card open the host's menu. The answer is the `ref` of the card's outer element. */
export function useCardMenuHost<Element extends HTMLElement = HTMLDivElement>({
  editor,
  getPos,
  enabled,
  nodeType,
  allowControls,
}: HostOptions): RefObject<Element | null> {
  const card = useRef<Element>(null)
  const latest = useRef(getPos)
  latest.current = getPos
  useEffect(() => {
    if (!enabled || !card.current) return undefined
    return attachCardMenuHost({
      editor,
      getPos: () => latest.current(),
      card: card.current,
      nodeType,
      isEnabled: () => true,
      allowControls,
    })
  }, [editor, enabled, nodeType, allowControls])
  return card
}

/** The same with the rule by which most cards have a menu. */
export function useNodeCardMenuHost<Element extends HTMLElement = HTMLDivElement>(
  editor: Editor,
  getPos: GetPos,
  nodeType: string,
  { enabled = true }: { enabled?: boolean } = {},
): RefObject<Element | null> {
  const isHost = useCardContext(editor, () => isCardMenuHost(editor, nodeType))
  return useCardMenuHost<Element>({ editor, getPos, nodeType, enabled: enabled && isHost })
}

interface LongPressMenuOptions {
  editor: Editor
  getPos: GetPos
  /** The card's outer element. */
  rootRef: RefObject<HTMLElement | null>
  nodeType: string
  /** What the card itself can do now. */
  enabledActions: readonly string[]
  editable: boolean
}

/** For cards with a button of their own for the host's menu: whether they have one, and what opens it. */
export function useCardLongPressMenu({
  editor,
  getPos,
  rootRef,
  nodeType,
  enabledActions,
  editable,
}: LongPressMenuOptions): { visible: boolean; trigger(): void; longPress: { className?: string } } {
  const visible = useCardContext(editor, () => offersCardMenu(editor, { nodeType, enabledActions, editable }))
  const trigger = () => {
    if (rootRef.current) openCardMenu(editor, getPos, rootRef.current)
  }
  const latest = useRef(trigger)
  latest.current = trigger
  useEffect(() => {
    if (!visible || !rootRef.current) return undefined
    return listenForLongPress(rootRef.current, {
      isAllowed: () => !editor.isDestroyed,
      onLongPress: () => latest.current(),
    })
  }, [visible, rootRef, editor])
  return { visible, trigger, longPress: visible ? { className: 'card-menu-longpress-host' } : {} }
}
