import type { EditorView } from '@tiptap/pm/view'
import { translate } from '../../shell/i18n.ts'
import { focusBehindSelection } from '../focus/focusBehindSelection.ts'
import { headingIdAt } from './headingOutline.ts'
import { toggleHeadingFold } from './toggleHeadingFold.ts'

const KEYS_FOR_MOVING_ON = ['Tab', 'Shift', 'Control', 'Alt', 'Meta']

/**
 * The button behind a heading's text that folds its section and opens it again. It is an empty inline element, drawn by
 * styles alone: browsers stop the caret at anything else, and the arrow keys would never get past it.
 */
export function createFoldControl(
  view: EditorView,
  place: () => number | undefined,
  isFolded: boolean,
): HTMLElement {
  const label = isFolded ? translate('memo.heading.unfold') : translate('memo.heading.fold')
  const control = document.createElement('span')
  control.className = 'richkit-heading-fold'
  // The property `role` reflects the attribute since Chromium 103 only.
  control.setAttribute('role', 'button')
  control.tabIndex = 0
  control.title = label
  control.ariaLabel = label
  control.ariaExpanded = String(!isFolded)
  control.dataset.exportExclude = ''

  function toggle() {
    const position = place()
    const id = position === undefined ? undefined : headingIdAt(view.state.doc, position)
    if (!id) return
    const hadFocus = control.matches(':focus')
    const transaction = view.state.tr
    if (toggleHeadingFold(transaction, view.state, id)) view.dispatch(transaction)
    // The button was drawn anew.
    if (hadFocus) controlAt(view, position!)?.focus()
  }

  // Keeps the caret and the phone's keyboard as they are.
  control.addEventListener('mousedown', event => event.preventDefault())
  control.addEventListener('click', toggle)
  control.addEventListener('keydown', event => {
    if (event.key === 'Enter' || event.key === ' ') {
      event.preventDefault()
      toggle()
    } else if (!KEYS_FOR_MOVING_ON.includes(event.key)) {
      // Whoever types means the text.
      focusBehindSelection(view)
    }
  })
  return control
}

function controlAt(view: EditorView, position: number): HTMLElement | null {
  const heading = view.nodeDOM(view.state.doc.resolve(position).before(1)) as HTMLElement | null
  return heading?.querySelector('.richkit-heading-fold') ?? null
}
