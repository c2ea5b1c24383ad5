import type { Editor, NodeViewRenderer, NodeViewRendererProps } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { NodeView } from '@tiptap/pm/view'
import { keepToBlock } from '../../editing/view/keepToBlock.ts'
import { isQuickMode } from '../../shell/config/modes.ts'
import { i18n } from '../../shell/i18n.ts'
import { keepFocus } from '../../ui/controls/keepFocus.ts'
import { part } from '../../ui/part.ts'
import { createBlockCaption } from '../caption/blockCaption.ts'
import { followCardContext } from './cardCapabilities.ts'
import { readCardToolbarActions } from './cardElement.ts'
import {
  attachCardMenuHost,
  type CardMenuHostOptions,
  CardMoreButton,
  offersCardMenu,
  openCardMenu,
} from './cardMenu.ts'

export interface CardContext {
  editor: Editor
  getPos: () => number | undefined
  /** The card as it is now. */
  node: () => Node
  /** The card's outer element. */
  card: HTMLElement
  /** Draws the card anew, when something beside its attributes has changed. */
  redraw(): void
}

interface CardDesign {
  className: string
  /** For cards that stand in a line of text. */
  isInline?: boolean
  /** Whether the card has a toolbar and, in the app, the host's menu. */
  hasToolbar?: boolean
  /** Where and when that menu differs from what most cards have. */
  menu?: Pick<CardMenuHostOptions, 'allowControls'> & { isEnabled?(context: CardContext): boolean }
  /** Whether people can write a caption below the card. It is kept in the attribute `desc`. */
  hasCaption?: boolean
  /** Called once. What it returns ends what it began. */
  start?(context: CardContext): (() => void) | undefined
  /** What the drawing depends on beside the attributes, such as the right to edit, as one text. */
  conditions?(context: CardContext): string
  /** What stands in the card. Called anew when the card's attributes, its conditions or the language change. */
  draw(attributes: Node['attrs'], context: CardContext): (globalThis.Node | string)[]
}

/** Draws a card without React: a memo may have hundreds, and each component costs the opening of the memo time. */
export function cardView(design: CardDesign): NodeViewRenderer {
  return props => createCardView(design, props)
}

function createCardView(design: CardDesign, { node: first, editor, getPos }: NodeViewRendererProps) {
  let node = first
  const card = document.createElement(design.isInline ? 'span' : 'div')
  card.className = `node-${node.type.name} ${design.className}`
  const context: CardContext = { editor, getPos, card, node: () => node, redraw: () => render() }
  const captionHost = design.hasCaption ? part('div', 'block-caption-host') : null
  const caption = captionHost && createBlockCaption({ editor, getPos, host: captionHost, card })
  const render = () => {
    const parts = design.draw(node.attrs, context)
    caption?.sync(node)
    replaceParts(card, captionHost ? [...parts, captionHost] : parts)
    if (node.attrs.id) card.dataset.id = node.attrs.id
  }
  card.addEventListener('mousedown', keepFocus)
  const ends = [caption?.destroy, design.start?.(context)]
  const conditions = () => design.conditions?.(context)
  let drawnFor = conditions()
  render()
  if (design.conditions)
    ends.push(
      followCardContext(editor, () => {
        if (conditions() === drawnFor) return
        drawnFor = conditions()
        render()
      }),
    )
  ends.push(i18n.onChange(render))
  if (design.hasToolbar) {
    const { isEnabled, ...menu } = design.menu ?? {}
    const rule = isEnabled && { isEnabled: () => isEnabled(context) }
    ends.push(attachCardMenuHost({ editor, getPos, card, nodeType: node.type.name, ...menu, ...rule }))
  }

  const view: NodeView = {
    dom: card,
    update(next: Node) {
      const isSame = next.sameMarkup(node)
      node = next
      if (!isSame) render()
      return true
    },
    selectNode: () => card.classList.add('ProseMirror-selectednode', 'blot-selected'),
    deselectNode: () => card.classList.remove('ProseMirror-selectednode', 'blot-selected'),
    stopEvent: ({ target }: Event) =>
      target instanceof Element && target.closest('textarea, button, a, input') !== null,
    ignoreMutation: () => true,
    destroy() {
      for (const end of ends) end?.()
    },
  }
  return keepToBlock(view, first)
}

/** Puts parts into a card. One that is there already, such as a caption being written, stays: moved, it loses the focus. */
function replaceParts(card: HTMLElement, parts: (globalThis.Node | string)[]) {
  const kept = parts.findIndex(each => each instanceof Element && each.parentNode === card)
  if (kept < 0) return card.replaceChildren(...parts)
  const staying = parts[kept] as Element
  for (const child of [...card.childNodes]) if (child !== staying) child.remove()
  staying.before(...parts.slice(0, kept))
  staying.after(...parts.slice(kept + 1))
}

/** Whether the host has a menu for a card now, with what the card itself can do. */
export function hasMenuNow({ editor, card, node }: CardContext): boolean {
  return offersCardMenu(editor, {
    nodeType: node().type.name,
    enabledActions: [...readCardToolbarActions(card)],
    editable: editor.isEditable && !isQuickMode(),
  })
}

/** The button that opens that menu, if there is one. */
export function drawMoreButton(context: CardContext): HTMLElement | false {
  const { editor, getPos, card } = context
  return hasMenuNow(context) && CardMoreButton(() => openCardMenu(editor, getPos, card)).el
}
