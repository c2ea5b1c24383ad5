import { Extension } from '@tiptap/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { findBlock } from '../../editing/yjs/relativePositions.ts'

interface Highlight {
  pos: number | null
}

export const tableNodeHighlightKey = new PluginKey<Highlight>('tableNodeHighlight')

/** Marks the node whose position a transaction sets as the plugin's meta. */
export const TableNodeHighlight = Extension.create({
  name: 'tableNodeHighlight',

  addProseMirrorPlugins: () => [
    new Plugin<Highlight>({
      key: tableNodeHighlightKey,
      state: {
        init: () => ({ pos: null }),
        apply(transaction, highlight, before) {
          const change: Highlight | undefined = transaction.getMeta(tableNodeHighlightKey)
          if (change) return change
          if (highlight.pos === null || !transaction.docChanged) return highlight
          // Remote changes replace whole blocks, and leave no position as it was.
          const id = before.doc.nodeAt(highlight.pos)?.attrs.id
          const found = id ? findBlock(transaction.doc, id) : null
          return { pos: found ? found.position : transaction.mapping.map(highlight.pos) }
        },
      },
      props: {
        decorations(state) {
          const pos = tableNodeHighlightKey.getState(state)?.pos ?? null
          const node = pos === null ? null : state.doc.nodeAt(pos)
          if (!node) return null
          const highlight = Decoration.node(pos!, pos! + node.nodeSize, { class: 'table-node-highlight' })
          return DecorationSet.create(state.doc, [highlight])
        },
      },
    }),
  ],
})
