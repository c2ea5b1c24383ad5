import { Extension } from '@tiptap/core'
import { DOMSerializer, type Node } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import type { NodeView } from '@tiptap/pm/view'

/**
 * Keeps a block's element in the page when only its attributes change, as when it gets its id with the first letter, or
 * somebody else aligns it. A new element would break an input method off in the middle of a word, and double the word.
 */
export const SteadyBlocks = Extension.create({
  name: 'steadyBlocks',
  // Blocks with a view of their own keep that.
  priority: 1,

  addProseMirrorPlugins() {
    const { nodes } = this.editor.schema
    const plain = Object.values(nodes).filter(({ isBlock, isAtom, spec }) => isBlock && !isAtom && spec.toDOM)
    return [
      new Plugin({ props: { nodeViews: Object.fromEntries(plain.map(({ name }) => [name, drawBlock])) } }),
    ]
  },
})

function drawBlock(node: Node): NodeView {
  const { dom, contentDOM } = draw(node)
  return {
    dom,
    contentDOM,
    update(next) {
      if (next.type !== node.type) return false
      if (!next.sameMarkup(node)) {
        const [before, after] = [draw(node).dom, draw(next).dom]
        if (before.tagName !== after.tagName) return false
        for (const name of new Set([...before.getAttributeNames(), ...after.getAttributeNames()])) {
          const [last, value] = [before.getAttribute(name), after.getAttribute(name)]
          if (value === last) continue
          // A decoration wrote there, too.
          if (dom.getAttribute(name) !== last) return false
          if (value === null) dom.removeAttribute(name)
          else dom.setAttribute(name, value)
        }
      }
      node = next
      return true
    },
    // Floating UI marks what is outside of a menu that opens in a card. Drawn anew for it, the blocks would lose the caret.
    ignoreMutation: change =>
      change.type === 'attributes' && change.attributeName === 'data-floating-ui-inert',
  }
}

function draw(node: Node) {
  return DOMSerializer.renderSpec(document, node.type.spec.toDOM!(node)) as {
    dom: HTMLElement
    contentDOM?: HTMLElement
  }
}
