import type { Node } from '@tiptap/pm/model'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import type { DeletedNodeSerializer } from './deletedNodeSerializer.ts'
import type { DiffChange } from './semanticDiffEngine.ts'

export interface DecorationOptions {
  classPrefix?: string
  showDeleted?: boolean
  showModifications?: boolean
}

type ChangeOf<Type> = Extract<DiffChange, { type: Type }>

/** Marks the changes in the newer document. */
export class DecorationBuilder {
  private readonly options: Required<DecorationOptions>

  constructor(
    private readonly serializer: DeletedNodeSerializer,
    { classPrefix = 'pm-diff', showDeleted = true, showModifications = true }: DecorationOptions = {},
  ) {
    this.options = { classPrefix, showDeleted, showModifications }
  }

  buildDecorations(doc: Node, changes: readonly DiffChange[]): DecorationSet {
    const { showDeleted, showModifications } = this.options
    const decorations = changes.flatMap(change => {
      if (change.type === 'insert') return this.createInsertionDecorations(doc, change)
      if (change.type === 'modify') return showModifications ? this.createModificationDecoration(change) : []
      // A deleted line break is nothing to look at.
      return showDeleted && change.deletedContent.some(isVisible) ? this.createDeletionDecoration(change) : []
    })
    return DecorationSet.create(doc, decorations)
  }

  /** An inline decoration for the text, and one for each card or picture, which it doesn't reach. */
  createInsertionDecorations(doc: Node, { from, to }: ChangeOf<'insert'>): Decoration[] {
    const attributes = { class: `${this.options.classPrefix}-insert`, 'data-diff-type': 'insert' }
    const decorations = [Decoration.inline(from, to, attributes)]
    doc.nodesBetween(from, to, (node, pos) => {
      if (node.isBlock && node.isAtom) decorations.push(Decoration.node(pos, pos + node.nodeSize, attributes))
    })
    return decorations
  }

  createDeletionDecoration({ from, deletedContent }: ChangeOf<'delete'>): Decoration {
    const draw = () => this.serializer.createDeletedWidget(deletedContent)
    return Decoration.widget(from, draw, { side: -1, key: `deleted-${from}` })
  }

  createModificationDecoration({ from, to, newNode }: ChangeOf<'modify'>): Decoration {
    return Decoration.node(from, to, {
      class: `${this.options.classPrefix}-modify`,
      'data-diff-type': 'modify',
      'data-node-type': newNode.type.name,
    })
  }
}

function isVisible(node: Node): boolean {
  return node.isText || node.isAtom || node.children.some(isVisible)
}
