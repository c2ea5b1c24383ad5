import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Platform } from '../../shell/platform.ts'

/** The key code of what an input method takes for itself, such as the Enter that accepts a word. */
const COMPOSING = 229

/**
 * Runs the handlers of Enter right after a composed word. In WebKit, ProseMirror ignores each Enter within 200 ms of one, as
 * the key that accepts a word comes behind the word there. The browser's own line would lack its bullet. On iOS, prevented
 * keys confuse the keyboard.
 */
export function enterAfterComposition(): Plugin {
  return new Plugin({
    key: new PluginKey('enterAfterComposition'),
    view(view) {
      // Behind ProseMirror's own listener, which asks no plugin about such an Enter.
      const press = (event: KeyboardEvent) => {
        if (event.key !== 'Enter' || event.keyCode === COMPOSING || event.defaultPrevented) return
        // Keys of fields in blocks pass here, too.
        if (event.target !== view.dom || view.composing || !view.editable) return
        if (!Platform.isWebKit() || Platform.isIOS()) return
        if (view.someProp('handleKeyDown', handle => handle(view, event))) event.preventDefault()
      }
      view.dom.addEventListener('keydown', press)
      return { destroy: () => view.dom.removeEventListener('keydown', press) }
    },
  })
}
