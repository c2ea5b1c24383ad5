import { type Editor, Extension, type Range } from '@tiptap/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

interface FlashState {
  range: Range | null
}

/** How long a place is lit, in ms: as long as its animation. */
export const FLASH_DURATION = 2000

const flashKey = new PluginKey<FlashState>('anchorFlash')

/** Lights up the place that somebody was led to, for a moment. */
export const AnchorFlash = Extension.create({
  name: 'anchorFlash',
  addProseMirrorPlugins: () => [
    new Plugin<FlashState>({
      key: flashKey,
      state: {
        init: () => ({ range: null }),
        apply(transaction, flash) {
          const shown = transaction.getMeta(flashKey)
          if (shown) return shown
          if (!flash.range || !transaction.docChanged) return flash
          const { mapping } = transaction
          // Outwards: when somebody else writes in the block, all of it is replaced.
          return { range: { from: mapping.map(flash.range.from, -1), to: mapping.map(flash.range.to, 1) } }
        },
      },
      props: {
        decorations(state) {
          const range = flashKey.getState(state)?.range
          if (!range) return null
          const to = Math.min(range.to, state.doc.content.size)
          if (range.from >= to) return null
          const decorations = [Decoration.inline(range.from, to, { class: 'memo-flash' })]
          state.doc.nodesBetween(range.from, to, (node, position) => {
            if (!node.isBlock || !node.isAtom) return true
            const end = position + node.nodeSize
            decorations.push(Decoration.node(position, end, { class: 'memo-flash-block' }))
            return false
          })
          return DecorationSet.create(state.doc, decorations)
        },
      },
    }),
  ],
})

/** Lights up a range. A later one takes its place. */
export function flashRange(editor: Editor, range: Range, duration: number) {
  editor.view.dispatch(editor.state.tr.setMeta(flashKey, { range }))
  clearTimeout(endings.get(editor))
  const end = () => {
    if (!editor.isDestroyed) editor.view.dispatch(editor.state.tr.setMeta(flashKey, { range: null }))
  }
  endings.set(editor, setTimeout(end, duration))
}

const endings = new WeakMap<Editor, ReturnType<typeof setTimeout>>()

/** Lights up the block at the position. */
export function flashBlock(editor: Editor, position: number, duration: number) {
  const block = editor.state.doc.nodeAt(position)
  if (block) flashRange(editor, { from: position, to: position + block.nodeSize }, duration)
}
