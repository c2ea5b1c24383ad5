import { Plugin, PluginKey } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { Platform } from '../../shell/platform.ts'
import { readCaret } from '../selection/readCaret.ts'

const KEYS: Readonly<Record<string, string>> = {
  deleteContentBackward: 'Backspace',
  deleteContentForward: 'Delete',
  insertParagraph: 'Enter',
}

/**
 * Runs the handlers of Backspace, Delete and Enter for Android's keyboards. Many send key code 229 and let the browser edit;
 * Chromium then moves text into elements that ProseMirror doesn't read, such as the handles of a table. So it does for Delete in
 * its own menu, on any device. ProseMirror has its own way for the Enter of iOS, and both together would split a line twice.
 */
export function softKeyboardKeys(): Plugin {
  return new Plugin({
    key: new PluginKey('softKeyboardKeys'),
    props: {
      handleDOMEvents: {
        // The caret may have moved just before the key, and phones take their time with frames. ProseMirror would take that for
        // the effect of Enter, and divide the line at the old place.
        keydown(view) {
          if (Platform.isAndroid() && !view.composing) readCaret(view)
        },
        beforeinput: (view, event) => pressKey(view, event, KEYS[event.inputType]),
        // ProseMirror ignores Enter on Android until here, and then swallows it unless the selection is within one line.
        keypress: (view, event) => pressKey(view, event, event.key === 'Enter' ? 'Enter' : undefined),
      },
    },
  })
}

/** Runs the handlers of a key in the place of what the browser would do. */
function pressKey(view: EditorView, event: InputEvent | KeyboardEvent, key: string | undefined): boolean {
  // Elsewhere, what deletes a selection without a key is chosen in a menu of the browser.
  const isFromMenu = key !== 'Enter' && !view.state.selection.empty
  if (!key || !(Platform.isAndroid() || isFromMenu) || !event.cancelable || !view.editable) return false
  if (event.isComposing || view.composing) return false
  const { shiftKey } = event as KeyboardEvent
  const press = new KeyboardEvent('keydown', { key, shiftKey, cancelable: true })
  const isHandled =
    view.someProp('handleKeyDown', handle => handle(view, press)) === true || isAtEdge(view, key)
  if (isHandled) event.preventDefault()
  return isHandled
}

/** Where no handler joins a line with the next, the browser would. */
function isAtEdge(view: EditorView, key: string): boolean {
  if (key === 'Enter' || !view.state.selection.empty) return false
  return view.endOfTextblock(key === 'Delete' ? 'forward' : 'backward')
}
