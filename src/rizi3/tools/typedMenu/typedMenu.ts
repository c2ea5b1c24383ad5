import type { Editor, Range } from '@tiptap/core'
import { type EditorState, Plugin, PluginKey, type Selection, type Transaction } from '@tiptap/pm/state'
import type { DecorationSet } from '@tiptap/pm/view'
import { create } from 'zustand'
import { dropEmptySteps } from '../../collab/binding/undoManager.ts'
import { comesFromSharedDocument } from '../../editing/yjs/repairDocument.ts'
import { getEditorSharedDoc } from '../../editing/yjs/sharedDocument.ts'

/** A sign such as "/" or "@" and what was typed behind it, up to the caret. */
export interface TypedText {
  range: Range
  query: string
}

interface TypedMenuOptions<Item> {
  name: string
  /** The typed text at the caret. An input method may have put blanks into it for the moment. */
  find(selection: Selection, isComposing: boolean): TypedText | null
  /** What the menu offers for it. */
  itemsFor(editor: Editor, query: string): readonly Item[]
  run(editor: Editor, item: Item, range: Range): void
  /** Tells an item from the others. */
  idOf(item: Item): string
  /** Takes the typed text away before an item runs, and on Escape. */
  removesText?: boolean
  /** Where the host offers the same in its own way. */
  isOff?(): boolean
  decorations?(state: EditorState, typed: TypedText): DecorationSet
}

export interface TypedMenuState<Item> {
  /** The editor in which the menu is open; null while it is closed. */
  editor: Editor | null
  items: readonly Item[]
  selectedIndex: number
}

/**
 * A menu that opens while the user types in the text and lists what fits. The editor keeps the focus. One menu serves
 * all editors of the page: each gets a plugin of its own, and one component shows the store.
 */
export function createTypedMenu<Item>(options: TypedMenuOptions<Item>) {
  type State = (TypedText & { isDismissed?: boolean; isInOldText: boolean }) | null
  const key = new PluginKey<State>(options.name)
  const closed: TypedMenuState<Item> = { editor: null, items: [], selectedIndex: 0 }
  const useStore = create<TypedMenuState<Item>>()(() => closed)
  const isOpenFor = (editor: Editor) => useStore.getState().editor === editor
  const isOff = () => options.isOff?.() ?? false

  function close(editor: Editor) {
    if (isOpenFor(editor)) useStore.setState(closed)
  }

  function rangeIn(editor: Editor): Range | undefined {
    return key.getState(editor.state)?.range
  }

  function list(editor: Editor, chosen?: Item) {
    const typed = key.getState(editor.state)
    if (!typed) return
    const items = options.itemsFor(editor, typed.query)
    const id = chosen && options.idOf(chosen)
    const selectedIndex = Math.max(
      0,
      id === undefined ? 0 : items.findIndex(item => options.idOf(item) === id),
    )
    useStore.setState({ editor, items, selectedIndex })
  }

  /** Lists what fits by now. What is chosen stays so as long as it is listed. */
  function refresh(editor: Editor) {
    const { items, selectedIndex } = useStore.getState()
    list(editor, items[selectedIndex])
  }

  function follow(editor: Editor, before: EditorState) {
    const typed = key.getState(editor.state)
    const earlier = key.getState(before)
    if (!typed || typed.isDismissed) close(editor)
    else if (!isOff() && (typed.query !== earlier?.query || earlier.isDismissed)) list(editor)
  }

  function runAt(editor: Editor, index: number) {
    const item = useStore.getState().items[index]
    const typed = key.getState(editor.state)
    close(editor)
    if (item === undefined || !typed) return
    if (options.removesText) removeText(editor, typed)
    options.run(editor, item, typed.range)
  }

  /**
   * Out of the history: undo takes away what the menu did, and then what was written before the typed text. But it brings back
   * what had stood there before the menu opened.
   */
  function removeText(editor: Editor, { range, isInOldText }: NonNullable<State>) {
    editor.chain().setMeta('addToHistory', isInOldText).deleteRange(range).run()
    const yDoc = getEditorSharedDoc(editor)
    if (yDoc) dropEmptySteps(yDoc)
  }

  function dismiss(editor: Editor) {
    const typed = options.removesText && key.getState(editor.state)
    if (typed) removeText(editor, typed)
    else editor.view.dispatch(editor.state.tr.setMeta(key, 'dismiss'))
  }

  function handleKey(editor: Editor, pressed: string): boolean {
    const { items, selectedIndex } = useStore.getState()
    const select = (by: number) => {
      if (items.length)
        useStore.setState({ selectedIndex: (selectedIndex + by + items.length) % items.length })
    }
    if (pressed === 'ArrowDown') select(1)
    else if (pressed === 'ArrowUp') select(-1)
    else if (pressed === 'Enter' && items.length) runAt(editor, selectedIndex)
    else if (pressed === 'Escape') dismiss(editor)
    else {
      if (pressed === 'Enter') close(editor)
      return false
    }
    return true
  }

  const createPlugin = (editor: Editor): Plugin<State> =>
    new Plugin<State>({
      key,
      state: {
        init: () => null,
        apply(transaction, before, { selection }) {
          if (before && transaction.getMeta(key) === 'dismiss') return { ...before, isDismissed: true }
          if (!transaction.docChanged && !transaction.selectionSet) return before
          if (!before && !isTyping(editor, transaction)) return null
          const typed = options.find(transaction.selection, before !== null && editor.view.composing)
          const isInOldText = before ? before.isInOldText : typed?.query !== '' || !selection.empty
          return typed && { ...typed, isDismissed: before?.isDismissed, isInOldText }
        },
      },
      props: {
        decorations(state) {
          const typed = key.getState(state)
          return (typed && !isOff() && options.decorations?.(state, typed)) || null
        },
        // ProseMirror doesn't call this for keys that belong to an input method.
        handleKeyDown: (_view, event) => isOpenFor(editor) && handleKey(editor, event.key),
        handleDOMEvents: {
          blur(view) {
            setTimeout(() => {
              if (!view.hasFocus()) close(editor)
            }, 150)
          },
        },
      },
      view: () => ({ update: (_view, before) => follow(editor, before), destroy: () => close(editor) }),
    })

  return { createPlugin, useStore, rangeIn, refresh, runAt }
}

export type TypedMenu<Item> = ReturnType<typeof createTypedMenu<Item>>

/** Only the user's own typing opens a menu, not a paste, an undo, or a colleague's edit around a resting caret. */
function isTyping({ view }: Editor, transaction: Transaction): boolean {
  return (
    transaction.docChanged &&
    transaction.getMeta('uiEvent') === undefined &&
    !comesFromSharedDocument(transaction) &&
    view.hasFocus()
  )
}
