import type { Editor } from '@tiptap/core'
import type { EditorView } from '@tiptap/pm/view'
import { getCardId } from '../../editing/blockTypes.ts'
import type { CardAction } from '../../editing/features.ts'

/**
 * How a card's outer element describes the card: `data-block-toolbar` is its node type, `data-block-toolbar-actions`
 * lists what the card itself can do now.
 */
const TYPE = 'data-block-toolbar'
const ACTIONS = 'data-block-toolbar-actions'
const ACTION_EVENT = 'rizi3:block-toolbar-action'

export const CARD_SELECTOR = `[${TYPE}]`

export function readCardToolbarActions(element: Element): Set<string> {
  return new Set(element.getAttribute(ACTIONS)?.split(/\s+/).filter(Boolean))
}

/** Lists which of these actions the card itself can do now. Others stay listed as they are. */
export function offerCardActions(card: Element, isPossible: Partial<Record<CardAction, boolean>>) {
  const others = [...readCardToolbarActions(card)].filter(action => !(action in isPossible))
  const possible = Object.keys(isPossible).filter(action => isPossible[action as CardAction])
  card.setAttribute(ACTIONS, [...others, ...possible].join(' '))
}

/** Calls back when the card can do something else than before, until the returned function is called. */
export function watchCardToolbarActions(element: Element, changed: () => void): () => void {
  const observer = new MutationObserver(changed)
  observer.observe(element, { attributeFilter: [ACTIONS] })
  return () => observer.disconnect()
}

/** Has the card itself do one of its actions, such as opening its caption. */
export function dispatchCardToolbarAction(element: Element, action: string) {
  element.dispatchEvent(new CustomEvent(ACTION_EVENT, { detail: { action } }))
}

/** Calls back for every action that the card is to do itself, until the returned function is called. */
export function onCardToolbarAction(element: Element, handler: (action: string) => void): () => void {
  const listener = (event: Event) => {
    const { action } = (event as CustomEvent<{ action?: string }>).detail ?? {}
    if (action) handler(action)
  }
  element.addEventListener(ACTION_EVENT, listener)
  return () => element.removeEventListener(ACTION_EVENT, listener)
}

/** Where the card with this id stands. */
export function findBlockPosById(editor: Editor, id: string, type: string): number | null {
  let found: number | null = null
  if (id)
    editor.state.doc.descendants((node, position) => {
      if (found === null && node.type.name === type && getCardId(node) === id) found = position
      return found === null && !node.isTextblock
    })
  return found
}

/** Where the card with this id stands in the document and in the page. */
export function findCardById(
  editor: Editor,
  id: string,
  type: string,
): { position: number; element: HTMLElement } | null {
  const position = findBlockPosById(editor, id, type)
  const dom = position === null ? null : editor.view.nodeDOM(position)
  if (position === null || !(dom instanceof HTMLElement)) return null
  const element = dom.matches(CARD_SELECTOR) ? dom : dom.querySelector<HTMLElement>(CARD_SELECTOR)
  return element && { position, element }
}

/** The document position of the node that a card element belongs to. */
export function getCardElementPos(editor: Editor, element: Element): number | null {
  const { view } = editor
  const type = element.getAttribute(TYPE)
  if (!view.dom.contains(element)) return null
  const inside = view.posAtDOM(element, 0, -1)
  // The element may be the node's own, or stand anywhere inside it.
  for (const position of [inside, inside - 1]) {
    if (position < 0 || position > view.state.doc.content.size) continue
    const isCard = view.state.doc.nodeAt(position)?.type.name === type
    if (isCard && holds(view, position, element)) return position
  }
  return null
}

function holds(view: EditorView, position: number, element: Element): boolean {
  return view.nodeDOM(position)?.contains(element) === true
}
