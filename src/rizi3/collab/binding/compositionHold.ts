import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import type * as Y from 'yjs'

/** How often a held change checks whether the composition has ended, in ms. ProseMirror ends one 20 ms after its event. */
const CHECK = 50

const views = new WeakMap<Y.Doc, EditorView>()

/** Registers the editor whose compositions `createCompositionHold` waits for. */
export function registerForComposition(yDoc: Y.Doc): Plugin {
  return new Plugin({
    view(view) {
      views.set(yDoc, view)
      return { destroy: () => void views.delete(yDoc) }
    },
  })
}

/**
 * Holds remote changes back while the user composes with an IME. Applying one would replace the DOM text that is being
 * composed. Holding back only its rendering isn't enough: y-tiptap's next local write deletes whatever the editor doesn't
 * show. On Android `view.composing` ends by itself after 5 s without a key.
 */
export function createCompositionHold(yDoc: Y.Doc) {
  let held: (() => void)[] = []
  let timer: ReturnType<typeof setTimeout> | undefined

  /**
   * ProseMirror hears of a caret that was moved a moment later. A change in between would put it back, and the next letters
   * would go to its old place.
   */
  function readCaret() {
    const view = views.get(yDoc) as (EditorView & { domObserver?: { flush(): void } }) | undefined
    view?.domObserver?.flush()
  }

  function release() {
    timer = undefined
    if (views.get(yDoc)?.composing) {
      timer = setTimeout(release, CHECK)
      return
    }
    for (const apply of held.splice(0)) {
      readCaret()
      apply()
    }
  }

  return {
    /** Applies the change now, or in its order when the composition has ended. */
    receive(apply: () => void) {
      if (!held.length && !views.get(yDoc)?.composing) {
        readCaret()
        return apply()
      }
      held.push(apply)
      timer ??= setTimeout(release, CHECK)
    },
    /** Forgets what is held. After a reconnect the server sends it again. */
    clear() {
      clearTimeout(timer)
      timer = undefined
      held = []
    },
  }
}
