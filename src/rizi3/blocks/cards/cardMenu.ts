import type { Editor } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import { isCommentAvailable } from '../../collab/anchors/commentServices.ts'
import { isCommentableBlockType } from '../../editing/blockTypes.ts'
import { dismissEditorFocus } from '../../editing/focus/focusGuards.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { isQuickMode, usesNativeCardMenu } from '../../shell/config/modes.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { hasEditRight } from '../../shell/editRight.ts'
import { translate } from '../../shell/i18n.ts'
import { claimTouch, isOnControl } from '../../ui/touch/claimTouch.ts'
import {
  type CardToolbarDescriptor,
  describeCardToolbar,
  followCardContext,
  hasCardMenu,
} from './cardCapabilities.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.card.actions': CardToolbarDescriptor
  }
}

/** Marks the elements on which a long press opens the host's menu. */
const MENU_CLASS = 'card-menu-longpress-host'

type GetPos = () => number | undefined

/** Has the host show the menu of a card. Answers with what was sent, or null for a card without a menu. */
export function emitCardActions({ editor, card }: { editor: Editor; card: Element }) {
  const descriptor = describeCardToolbar({ editor, card })
  if (descriptor) hostBus.emit('editor.card.actions', descriptor)
  return descriptor
}

/** Selects a card and has the host show its menu. */
export function openCardMenu(editor: Editor, getPos: GetPos, card: Element) {
  if (editor.isDestroyed) return
  const position = getPos()
  const node = position === undefined ? null : editor.state.doc.nodeAt(position)
  if (node && NodeSelection.isSelectable(node))
    editor.view.dispatch(editor.state.tr.setSelection(NodeSelection.create(editor.state.doc, position!)))
  emitCardActions({ editor, card })
}

interface LongPressOptions {
  /** Asked when a finger comes down, and when it has rested. */
  isAllowed(): boolean
  /** The controls in the card on which it may begin. It doesn't on others. */
  allowControls?: string
  onLongPress(): void
}

/** Closes the keyboard and calls back when one finger rests on a card. Returns what ends it. */
export function listenForLongPress(
  card: HTMLElement,
  { isAllowed, allowControls, onLongPress }: LongPressOptions,
): () => void {
  const ending = new AbortController()
  const hold = () => {
    if (ending.signal.aborted || !isAllowed()) return
    dismissEditorFocus()
    onLongPress()
  }
  const begin = (event: TouchEvent) => {
    if (isAllowed() && !isOnControl(event, card, allowControls)) claimTouch(event, { hold })
  }
  card.addEventListener('touchstart', begin, { passive: true, signal: ending.signal })
  return () => ending.abort()
}

export interface CardMenuHostOptions extends Pick<LongPressOptions, 'allowControls'> {
  editor: Editor
  getPos: GetPos
  /** The card's outer element. */
  card: HTMLElement
  nodeType: string
  /** Whether the card has a menu now. Without it, the rule that most cards share. */
  isEnabled?(): boolean
}

/** Lets a long press on a card open the host's menu, where the host draws such menus. Returns what ends it. */
export function attachCardMenuHost({
  editor,
  getPos,
  card,
  nodeType,
  isEnabled = () => isCardMenuHost(editor, nodeType),
  allowControls,
}: CardMenuHostOptions): () => void {
  const before = card.getAttribute('data-block-toolbar')
  card.setAttribute('data-block-toolbar', nodeType)
  const restore = () => {
    if (before === null) card.removeAttribute('data-block-toolbar')
    else card.setAttribute('data-block-toolbar', before)
  }
  if (!usesNativeCardMenu()) return restore
  const mark = () => card.classList.toggle(MENU_CLASS, isEnabled())
  mark()
  const ends = [
    followCardContext(editor, mark),
    listenForLongPress(card, {
      allowControls,
      isAllowed: () => !editor.isDestroyed && isEnabled() && describeCardToolbar({ editor, card }) !== null,
      onLongPress: () => openCardMenu(editor, getPos, card),
    }),
  ]
  return () => {
    card.classList.remove(MENU_CLASS)
    restore()
    for (const end of ends) end()
  }
}

/** The rule by which most cards have a menu of the host. */
export function isCardMenuHost(editor: Editor, nodeType: string): boolean {
  if (!usesNativeCardMenu() || isQuickMode()) return false
  if (editor.isEditable && hasEditRight(getHostProps())) return true
  const { compatBlocked } = useEditorStore.getState()
  return isCommentableBlockType(nodeType) && isCommentAvailable(editor) && !compatBlocked
}

/** Whether the host has a menu for a card that can do this itself. */
export function offersCardMenu(
  editor: Editor,
  card: { nodeType: string; enabledActions: readonly string[]; editable: boolean },
): boolean {
  const { compatBlocked } = useEditorStore.getState()
  return (
    usesNativeCardMenu() &&
    hasCardMenu({ ...card, commentAvailable: isCommentAvailable(editor) && !compatBlocked })
  )
}

/** The button with three dots that opens a card's menu. */
export function CardMoreButton(onTrigger: () => void): { el: HTMLButtonElement; destroy(): void } {
  const el = document.createElement('button')
  el.type = 'button'
  el.className = 'card-more-btn'
  el.setAttribute('data-export-exclude', '')
  el.setAttribute('aria-label', translate('common.more.label'))
  el.innerHTML = `<svg width="14" height="14" viewBox="0 0 14 14" fill="currentColor" aria-hidden="true">${[
    2.5, 7, 11.5,
  ]
    .map(x => `<circle cx="${x}" cy="7" r="1"/>`)
    .join('')}</svg>`
  // The editor keeps its selection and focus.
  el.onmousedown = event => event.preventDefault()
  el.onclick = event => {
    event.preventDefault()
    event.stopPropagation()
    onTrigger()
  }
  return { el, destroy: () => el.remove() }
}

interface AttachedCardMenu {
  attached: boolean
  trigger(): void
  destroy(): void
}

/** Gives a card the host's menu: a button with three dots and, when asked for, a long press. */
export function attachCardMenu(options: {
  editor: Editor
  getPos: GetPos
  /** The card's outer element, which describes it to the host. */
  card: HTMLElement
  /** The element that gets the button and the touches. */
  host: HTMLElement
  nodeType: string
  longPress: boolean
}): AttachedCardMenu {
  const { editor, getPos, card, host, nodeType, longPress } = options
  if (!usesNativeCardMenu()) return { attached: false, trigger() {}, destroy() {} }

  let isEnded = false
  const hasMenu = () =>
    !isEnded &&
    !editor.isDestroyed &&
    hasCardMenu({
      nodeType,
      editable: editor.isEditable,
      commentAvailable: isCommentAvailable(editor),
    })
  const trigger = () => {
    if (hasMenu()) openCardMenu(editor, getPos, card)
  }
  const more = CardMoreButton(trigger)
  const refresh = () => {
    more.el.hidden = !hasMenu()
    host.classList.toggle(MENU_CLASS, hasMenu())
  }
  host.append(more.el)
  refresh()
  const ends = [more.destroy, followCardContext(editor, refresh)]
  if (longPress) ends.push(listenForLongPress(host, { isAllowed: hasMenu, onLongPress: trigger }))
  return {
    attached: true,
    trigger,
    destroy() {
      isEnded = true
      host.classList.remove(MENU_CLASS)
      for (const end of ends.splice(0)) end()
    },
  }
}
