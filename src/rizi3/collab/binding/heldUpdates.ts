import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import * as Y from 'yjs'
import { readCaret } from '../../editing/selection/readCaret.ts'

/**
 * How often held updates check whether the composition has ended, in ms. ProseMirror ends one 20 ms after its event. Updates
 * wait no longer for a frame either: a page that is put out of sight has none.
 */
const CHECK = 50

const views = new WeakMap<Y.Doc, EditorView>()

/** Registers the editor whose compositions `holdUpdates` waits for. */
export function registerForComposition(yDoc: Y.Doc): Plugin {
  return new Plugin({
    view(view) {
      views.set(yDoc, view)
      return { destroy: () => void views.delete(yDoc) }
    },
  })
}

/**
 * Holds updates of others back until the next frame, and then applies them as one: each time, the browser lays out the whole
 * memo.
 *
 * They wait longer while the user composes with an IME. Applying one would replace the DOM text that is being composed.
 * Holding back only its rendering isn't enough: y-tiptap's next local write deletes whatever the editor doesn't show. On
 * Android `view.composing` ends by itself after 5 s without a key.
 */
export function holdUpdates(yDoc: Y.Doc, apply: (update: Uint8Array) => void) {
  let held: (() => void)[] = []
  let following: (() => void)[] = []
  /** Updates between which nothing else arrived. */
  let together: Uint8Array[] | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function release() {
    clearTimeout(timer)
    timer = undefined
    const view = views.get(yDoc)
    if (view?.composing) {
      timer = setTimeout(release, CHECK)
      return
    }
    together = undefined
    for (const receive of [...held.splice(0), ...following.splice(0)]) {
      try {
        // A change would put a caret back that ProseMirror hasn't heard of, and the next letters would go to its old place.
        if (view) readCaret(view)
        receive()
      } catch (error) {
        console.error('[memo] what others changed cannot be applied', error)
      }
    }
  }

  return {
    add(update: Uint8Array) {
      if (!together) {
        const updates: Uint8Array[] = []
        held.push(() => apply(Y.mergeUpdates(updates)))
        together = updates
      }
      together.push(update)
      if (typeof requestAnimationFrame === 'undefined' || document.hidden) return release()
      if (timer) return
      timer = setTimeout(release, CHECK)
      requestAnimationFrame(release)
    },
    /** Receives a message right after the updates before it. */
    receive(message: () => void) {
      together = undefined
      held.push(message)
      release()
    },
    /** Receives a message once the updates before it are applied: a caret may stand behind a letter that has just arrived. */
    follow(message: () => void) {
      if (held.length) following.push(message)
      else message()
    },
    /** Ends the waiting. What a composition still keeps back is forgotten: after a reconnect the server sends it again. */
    end() {
      release()
      clearTimeout(timer)
      timer = undefined
      together = undefined
      held = []
      following = []
    },
  }
}
