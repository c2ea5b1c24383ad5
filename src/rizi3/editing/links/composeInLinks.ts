import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { pageSelection } from '../selection/pageSelection.ts'

/**
 * Keeps words of an input method in the link that they end. Chromium and WebKit put letters behind a link that has an address, and
 * ProseMirror would take the rest of the word there for another one.
 */
export function composeInLinks(): Plugin {
  return new Plugin({
    props: {
      handleDOMEvents: {
        beforeinput(view, { isComposing }) {
          const { $from, $to, empty } = view.state.selection
          // What replaces the words behind a link is no part of it.
          const isBehind = !empty && !view.state.schema.marks.link.isInSet($from.marksAcross($to) ?? [])
          const place = isComposing && !isBehind && pageSelection(view)?.anchorNode
          const link = place && (place instanceof Element ? place : place.parentElement)?.closest('a[href]')
          if (!link) return
          const address = link.getAttribute('href')!
          link.removeAttribute('href')
          forgetChanges(view)
          const restore = () => link.setAttribute('href', address)
          window.addEventListener('input', restore, { capture: true, once: true })
        },
      },
    },
  })
}

/** Without it, ProseMirror would read a link that has no address, which is none. */
function forgetChanges(view: EditorView) {
  const { domObserver } = view as EditorView & { domObserver: { start(): void } }
  domObserver.start()
}
