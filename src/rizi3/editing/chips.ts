import { Fragment, type Node, type NodeType, Slice } from '@tiptap/pm/model'
import { Plugin, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/**
 * What a chip replaces: selected text only. It comes behind a formula, which is selected while its form is open, and gets a
 * line below selected cards, pictures or cells.
 */
function replacedRange(selection: Selection): { from: number; to: number } {
  const { from, to } = selection
  return { from: selection instanceof TextSelection ? from : to, to }
}

/**
 * Puts an inline atom, such as a mention, in place of a range, with a no-break space behind it and the caret after that.
 * Answers false and changes nothing in code, which holds plain text only.
 */
export function insertChip(
  transaction: Transaction,
  chip: Node,
  { from, to }: { from: number; to: number } = replacedRange(transaction.selection),
): boolean {
  const edges = [transaction.doc.resolve(from), transaction.doc.resolve(to)]
  if (edges.some(({ parent }) => parent.type.spec.code)) return false
  const content = Fragment.from([chip, chip.type.schema.text('\u00a0')])
  const earlier = transaction.steps.length
  transaction.replaceRange(from, to, new Slice(content, 0, 0))
  const end = transaction.mapping.slice(earlier).map(to)
  transaction.setSelection(Selection.near(transaction.doc.resolve(end), -1)).scrollIntoView()
  return true
}

/** Calls back for a click on an inline atom of this type, and leaves the caret where it is. */
export function chipClicks(type: NodeType, onClick: (node: Node, chip: Element) => void): Plugin {
  function chipAt(view: EditorView, { target, button, shiftKey }: MouseEvent) {
    const chip = target instanceof Element ? target.closest(`[data-type="${type.name}"]`) : null
    if (!chip || button !== 0 || shiftKey || !view.dom.contains(chip)) return null
    const node = view.state.doc.nodeAt(view.posAtDOM(chip, 0))
    return node?.type === type ? { node, chip } : null
  }
  return new Plugin({
    props: {
      handleDOMEvents: {
        // Otherwise the browser selects the atom.
        mousedown(view, event) {
          const isChip = chipAt(view, event) !== null
          if (isChip) event.preventDefault()
          return isChip
        },
        click(view, event) {
          const clicked = chipAt(view, event)
          if (clicked) onClick(clicked.node, clicked.chip)
          return clicked !== null
        },
      },
    },
  })
}
