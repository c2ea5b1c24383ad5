import type { NodeViewConstructor } from '@tiptap/pm/view'

/** A node view that throws would break off ProseMirror's update of the whole memo: its block becomes an empty one. */
export function guardNodeViews(nodeViews: Readonly<Record<string, NodeViewConstructor>>) {
  return Object.fromEntries(
    Object.entries(nodeViews).map(([name, create]): [string, NodeViewConstructor] => [
      name,
      (node, ...rest) => {
        try {
          return create(node, ...rest)
        } catch (error) {
          console.error(`[memo] a ${name} can't be drawn`, error)
          const dom = document.createElement(node.isInline ? 'span' : 'div')
          dom.className = `node-${name}`
          return node.isLeaf ? { dom } : { dom, contentDOM: dom }
        }
      },
    ]),
  )
}
