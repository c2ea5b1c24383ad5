import { Extension } from '@tiptap/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import type { DecorationSet } from '@tiptap/pm/view'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import type { Awareness } from 'y-protocols/awareness'
import type * as Y from 'yjs'
import { readCaret } from '../../editing/selection/readCaret.ts'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { type CaretState, createCaretDecorations } from './caretDecorations.ts'
import { alignCaretLabels } from './caretRenderers.ts'
import { publishCaret } from './publishCaret.ts'
import { createTableSelectionLabelOverlays } from './tableSelectionLabels.ts'

const caretsKey = new PluginKey<DecorationSet>('collaborationCaret')

/** Shows where the others in a shared document are, and tells them where this person is. */
export function remoteCarets(yDoc: Y.Doc) {
  const awareness = awarenessOf(yDoc)
  return Extension.create({
    name: 'collaborationCaret',
    addProseMirrorPlugins: () => [caretPlugin(awareness)],
  })
}

function caretPlugin(awareness: Awareness): Plugin<DecorationSet> {
  return new Plugin<DecorationSet>({
    key: caretsKey,
    state: {
      init: (_config, state) => createCaretDecorations(state, awareness),
      apply(transaction, carets, _before, state) {
        const isForeign = transaction.getMeta(ySyncPluginKey)?.isChangeOrigin
        if (isForeign || transaction.getMeta(caretsKey)) return createCaretDecorations(state, awareness)
        return transaction.docChanged ? carets.map(transaction.mapping, transaction.doc) : carets
      },
    },
    props: { decorations: state => caretsKey.getState(state) },
    view(view) {
      const tableLabels = createTableSelectionLabelOverlays(view.dom)
      const own = publishCaret(view, awareness)
      let waitsForComposition = false
      let frame = 0
      let nextDraw = 0

      function draw() {
        waitsForComposition = view.composing
        if (view.isDestroyed || view.composing) return
        // ProseMirror may not have heard yet that the user moved the caret, and would put it back.
        readCaret(view)
        view.dispatch(view.state.tr.setMeta(caretsKey, true))
      }

      function hear({ added, updated, removed }: Record<'added' | 'updated' | 'removed', number[]>) {
        if ([...added, ...updated, ...removed].every(client => client === awareness.clientID)) return
        // Everybody who moved since the last picture is drawn at once. It costs a view of the whole memo.
        cancelAnimationFrame(nextDraw)
        nextDraw = requestAnimationFrame(draw)
      }

      const drawAfterComposition = () => {
        if (waitsForComposition) setTimeout(draw)
      }

      function alignLabels() {
        cancelAnimationFrame(frame)
        frame = requestAnimationFrame(() => alignCaretLabels(view))
        tableLabels.update(isAnybodyInATable(awareness))
      }

      awareness.on('change', hear)
      view.dom.addEventListener('compositionend', drawAfterComposition)
      alignLabels()
      return {
        update() {
          own.publish()
          alignLabels()
        },
        destroy() {
          awareness.off('change', hear)
          view.dom.removeEventListener('compositionend', drawAfterComposition)
          cancelAnimationFrame(frame)
          cancelAnimationFrame(nextDraw)
          tableLabels.destroy()
          own.end()
        },
      }
    },
  })
}

function isAnybodyInATable(awareness: Awareness): boolean {
  const others = [...(awareness.getStates() as Map<number, CaretState>)]
  return others.some(
    ([client, state]) =>
      client !== awareness.clientID && Boolean(state?.tableCellSelection || state?.tableLineSelection),
  )
}
