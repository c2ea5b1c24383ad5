/*
 * Holds a finished diff in plugin state and draws it over the editor's document. The state changes
 * only through a transaction that carries a result or null under the plugin's key. Marks, editing
 * lock and wrapper attributes are all read from that one state, so they switch together.
 */
import { Plugin, PluginKey } from '@tiptap/pm/state'
import type { DecorationSet, EditorView } from '@tiptap/pm/view'
import { DecorationBuilder, type DecorationOptions } from './decorationBuilder.ts'
import { DeletedNodeSerializer, type SerializerOptions } from './deletedNodeSerializer.ts'
import type { DiffResult } from './semanticDiffEngine.ts'

interface DiffState {
  diffResult: DiffResult | null
  decorations: DecorationSet | null
  enabled: boolean
}

interface DiffPluginOptions {
  diffResult?: DiffResult
  enabled?: boolean
  decorationOptions?: DecorationOptions
  serializerOptions?: SerializerOptions
}

const semanticDiffKey = new PluginKey<DiffState>('semantic-diff')
const DISABLED: DiffState = { diffResult: null, decorations: null, enabled: false }

/** Shows a diff in an editor whose document is the newer version, and keeps that from being edited meanwhile. */
export function createSemanticDiffPlugin(options: DiffPluginOptions = {}): Plugin<DiffState> {
  const { diffResult, enabled = true, decorationOptions, serializerOptions } = options

  function show(diffResult: DiffResult | null | undefined): DiffState {
    if (!diffResult) return DISABLED
    const { newDoc, changes } = diffResult
    const serializer = new DeletedNodeSerializer(newDoc.type.schema, serializerOptions)
    const builder = new DecorationBuilder(serializer, decorationOptions)
    // The positions refer to newDoc, so the editor has to hold that same document when the result
    // arrives.
    return { diffResult, decorations: builder.buildDecorations(newDoc, changes), enabled: true }
  }

  return new Plugin<DiffState>({
    key: semanticDiffKey,
    state: {
      init: () => show(enabled ? diffResult : null),
      apply(transaction, state) {
        const result: DiffResult | null | undefined = transaction.getMeta(semanticDiffKey)
        // Undefined means the transaction carries no message, so the state stays; null is a
        // message and clears the diff. Decorations are not mapped through changes: they rely on
        // the document standing still.
        return result === undefined ? state : show(result)
      },
    },
    props: {
      decorations: state => semanticDiffKey.getState(state)?.decorations,
      // ProseMirror locks the view as soon as one plugin answers false, so true here does not lift
      // a lock set elsewhere.
      editable: state => !semanticDiffKey.getState(state)?.enabled,
      attributes(state): Record<string, string> {
        if (!semanticDiffKey.getState(state)?.enabled) return {}
        return { class: 'pm-diff-mode', 'data-diff-enabled': 'true' }
      },
    },
  })
}

/** Null shows the document without marks again. */
export function applyDiffResult(view: EditorView, result: DiffResult | null) {
  view.dispatch(view.state.tr.setMeta(semanticDiffKey, result))
}
