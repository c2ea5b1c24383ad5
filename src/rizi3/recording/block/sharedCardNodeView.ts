import { type Editor, NodeView, type NodeViewRenderer, type NodeViewRendererProps } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'
import { ReactRenderer } from '@tiptap/react'
import type { ComponentType } from 'react'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { pageSelection } from '../../editing/selection/pageSelection.ts'
import { cardIdOf, type MeetingCardAttributes } from './attributes.ts'
import { countCardsWithId } from './cardIds.ts'

/** What the component of a card gets. All functions act on the block where it stands now. */
export interface CardViewProps {
  editor: Editor
  node: Node
  selected: boolean
  getPos(): number | undefined
  /** Without `addToHistory: false` the user can undo it. */
  updateAttributes(attributes: Partial<MeetingCardAttributes>, options?: { addToHistory?: boolean }): void
  deleteNode(): void
}

type CardComponent = ComponentType<CardViewProps>

/** One mounted component, and the view that shows it. There is none between a view's end and the next one's beginning. */
interface SharedCardRenderer {
  owner: SharedCardNodeView | null
  renderer: ReactRenderer<unknown, CardViewProps>
  /** The classes of its element before ProseMirror adds those of decorations. */
  className: string
}

const shared = new WeakMap<Editor, Map<string, SharedCardRenderer>>()

/**
 * Draws a card so that its component stays mounted while ProseMirror replaces the block's view: when the block is moved,
 * comes back with an undo, or is rebuilt for somebody else's edit. A recording in it goes on.
 */
export function createMeetingNoteNodeView(component: CardComponent): NodeViewRenderer {
  return props =>
    // Editors outside of a page draw the block as plain HTML.
    'contentComponent' in props.editor && props.editor.contentComponent
      ? new SharedCardNodeView(component, props)
      : ({} as ReturnType<NodeViewRenderer>)
}

class SharedCardNodeView extends NodeView<CardComponent> {
  // Set by `mount`, which the base class calls before the fields of this one exist.
  declare private record: SharedCardRenderer
  declare private sharedId: string

  constructor(component: CardComponent, props: NodeViewRendererProps) {
    super(component, props, { stopEvent: ({ event }) => isForCard(event) })
  }

  override mount() {
    const cards = getOrAdd(shared, this.editor, () => new Map<string, SharedCardRenderer>())
    const cardId = cardIdOf(this.node)
    const existing = cardId ? cards.get(cardId) : undefined
    const isDouble =
      existing?.owner && countCardsWithId(this.editor.state.doc, this.node.type.name, cardId) > 1
    this.sharedId = isDouble ? '' : cardId
    if (existing && !isDouble) {
      this.record = existing
      existing.owner = this
      restoreFocus(this.editor.view, existing.renderer.element)
      resetElement(existing)
      existing.renderer.updateProps({ node: this.node, selected: false })
      return
    }
    this.record = createSharedCardRenderer(this, this.component)
    if (this.sharedId) cards.set(cardId, this.record)
  }

  override get dom() {
    return this.record.renderer.element
  }

  update(node: Node): boolean {
    const isSame = node.type === this.node.type && cardIdOf(node) === cardIdOf(this.node)
    if (!isSame || this.record.owner !== this) return false
    this.node = node
    this.record.renderer.updateProps({ node })
    return true
  }

  selectNode() {
    this.showSelected(true)
  }

  deselectNode() {
    if (this.record.owner === this) this.showSelected(false)
  }

  private showSelected(selected: boolean) {
    this.dom.classList.toggle('ProseMirror-selectednode', selected)
    this.record.renderer.updateProps({ selected })
  }

  writeAttributes(attributes: Partial<MeetingCardAttributes>, { addToHistory = true } = {}) {
    this.editor.commands.command(({ tr, state }) => {
      const position = this.getPos()
      const node = position === undefined ? null : state.doc.nodeAt(position)
      if (!node || node.type !== this.node.type) return false
      tr.setNodeMarkup(position!, undefined, { ...node.attrs, ...attributes })
      if (!addToHistory) tr.setMeta('addToHistory', false)
      return true
    })
  }

  destroy() {
    const { record, sharedId } = this
    if (record.owner !== this) return
    record.owner = null
    // The view that follows may be mounted only after this one has ended.
    queueMicrotask(() => {
      if (record.owner) return
      const cards = shared.get(this.editor)
      if (cards?.get(sharedId) === record) cards.delete(sharedId)
      record.renderer.destroy()
    })
  }
}

function createSharedCardRenderer(owner: SharedCardNodeView, component: CardComponent): SharedCardRenderer {
  const { editor, node } = owner
  const record = { owner } as SharedCardRenderer
  record.renderer = new ReactRenderer<unknown, CardViewProps>(component, {
    editor: editor as ReactRenderer['editor'],
    className: `node-${node.type.name}`,
    props: {
      editor,
      node,
      selected: false,
      getPos: () => record.owner?.getPos(),
      updateAttributes: (attributes, options) => record.owner?.writeAttributes(attributes, options),
      deleteNode: () => record.owner?.deleteNode(),
    } satisfies CardViewProps,
  })
  const { element } = record.renderer
  record.className = element.className
  // While a button of a selected card has the focus, browsers would replace the card by what is typed.
  element.addEventListener('beforeinput', event => {
    if ((event.target as Element).closest('button')) event.preventDefault()
  })
  return record
}

/** Gives the caret back to whoever writes in the card: the browser takes it away where ProseMirror moves the element. */
function restoreFocus(view: EditorView, card: HTMLElement) {
  const { activeElement } = view.root
  if (!(activeElement instanceof HTMLElement) || !card.contains(activeElement)) return
  const { anchorNode, anchorOffset, focusNode, focusOffset } = pageSelection(view) ?? {}
  queueMicrotask(() => {
    if (activeElement.matches(':focus') || !activeElement.isConnected) return
    activeElement.focus({ preventScroll: true })
    if (anchorNode && focusNode && activeElement.contains(focusNode))
      document.getSelection()!.setBaseAndExtent(anchorNode, anchorOffset!, focusNode, focusOffset!)
  })
}

/** Takes away what the decorations of the last view have left: ProseMirror expects a new element. */
function resetElement({ renderer: { element }, className }: SharedCardRenderer) {
  // The one that stays keeps the focus of whoever is writing in the card.
  for (const name of element.getAttributeNames())
    if (name !== 'contenteditable') element.removeAttribute(name)
  element.className = className
}

/** What happens in the controls and texts of the card is none of the memo's business. Its frame selects the block. */
function isForCard(event: Event): boolean {
  if (event.type.startsWith('drag') || event.type === 'drop') return false
  return event.target instanceof Element && event.target.closest('[data-card-content]') !== null
}
