import type { Schema } from '@tiptap/pm/model'
import { EditorState, type Plugin, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { registerFeatures } from '../editing/features.ts'

// These editors have the basic blocks only.
registerFeatures([])

/** An editor state for tests in Node, with working plugins, and no DOM. */
export interface HeadlessEditor {
  readonly state: EditorState
  dispatch(transaction: Transaction): void
  destroy(): void
}

export function createHeadlessEditor(schema: Schema, plugins: readonly Plugin[]): HeadlessEditor {
  let state = EditorState.create({ schema, plugins })
  let views: ReturnType<NonNullable<Plugin['spec']['view']>>[] = []
  const view = {
    get state() {
      return state
    },
    dispatch(transaction: Transaction) {
      const before = state
      state = state.apply(transaction)
      for (const each of views) each.update?.(view as unknown as EditorView, before)
    },
    hasFocus: () => false,
    domObserver: { flush() {} },
  }
  for (const plugin of plugins) {
    const opened = plugin.spec.view?.(view as unknown as EditorView)
    if (opened) views = [...views, opened]
  }
  return {
    get state() {
      return state
    },
    dispatch: view.dispatch,
    destroy() {
      for (const each of views) each.destroy?.()
      views = []
    },
  }
}
