import type { Editor } from '@tiptap/core'
import { type EditorState, Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import { Mapping, type StepMap, type Transform } from '@tiptap/pm/transform'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { startUndoStep } from '../yjs/asOneUndoStep.ts'

/** What Tiptap remembers of an input rule: its steps, and the text that set it off with its place before them. */
interface AppliedRule {
  transform: Transform
  from: number
  to: number
  text: string
  /** What remote changes and repairs have moved since. */
  later?: readonly StepMap[]
}

const key = new PluginKey<AppliedRule | null>('keepInputRule')

/** Remembers the last input rule until the user writes on. Tiptap forgets it with any change, remote ones and repairs included. */
export function keepInputRule(): Plugin {
  return new Plugin<AppliedRule | null>({
    key,
    state: {
      init: () => null,
      apply(transaction, kept, before) {
        if (!transaction.docChanged) return transaction.selectionSet ? null : kept
        const rule = isOwn(transaction) ? null : (kept ?? lastRule(before))
        const { maps } = transaction.mapping
        return rule && { ...rule, later: [...(kept?.later ?? []), ...maps] }
      },
    },
  })
}

/** Whether the user has made this change, or taken one back. */
function isOwn(transaction: Transaction): boolean {
  const root: Transaction = transaction.getMeta('appendedTransaction') ?? transaction
  return root.getMeta('addToHistory') !== false || root.getMeta(ySyncPluginKey)?.isUndoRedoOperation === true
}

/** Each extension has a plugin for its rules. */
function lastRule(state: EditorState): AppliedRule | null {
  for (const plugin of state.plugins) {
    const rule = plugin.spec.isInputRules ? plugin.getState(state) : null
    if (rule) return rule
  }
  return null
}

/** Gives back what was typed before an input rule turned it into something else. */
export function undoInputRule({ state, view }: Editor): boolean {
  const rule: AppliedRule | null = key.getState(state) ?? lastRule(state)
  if (!rule) return false
  const { transform, from, to, text, later = [] } = rule
  const { tr: transaction } = state
  const mapping = new Mapping([...transform.mapping.maps, ...later])
  for (const at of [...transform.steps.keys()].reverse()) {
    const step = transform.steps[at].invert(transform.docs[at]).map(mapping.slice(at + 1))
    // A colleague has changed the same words.
    if (!step || transaction.maybeStep(step).failed) return false
    mapping.appendMap(step.getMap(), at)
  }
  transaction.insertText(text, mapping.map(from), mapping.map(to))
  // Within one undo step, the rule and this would cancel out, and Ctrl+Z would seem to do nothing.
  startUndoStep(state)
  view.dispatch(transaction.scrollIntoView())
  return true
}
