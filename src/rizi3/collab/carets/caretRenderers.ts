import type { DecorationAttrs, EditorView } from '@tiptap/pm/view'
import nameRests from '../../ui/nameRests.css?inline'
import { addStyles } from '../../ui/styleRoot.ts'

addStyles(nameRests, 'blocks')

/** What others see of a person beside their caret. */
export interface CaretUser {
  name?: string | null
  color?: string | null
}

interface CaretOptions {
  /** Only the name, without the caret's line. */
  labelOnly?: boolean
  withLabel?: boolean
}

/** Draws somebody else's caret. */
export function renderCaret(user: CaretUser, _clientId?: number, options: CaretOptions = {}): HTMLElement {
  const { labelOnly = false, withLabel = true } = options
  const color = caretColor(user)
  const caret = document.createElement('span')
  caret.className = 'collaboration-carets__caret'
  if (labelOnly) caret.classList.add('collaboration-carets__caret--label-only')
  else caret.style.borderColor = color
  if (user.name && (labelOnly || withLabel)) {
    const label = document.createElement('div')
    label.className = 'collaboration-carets__label'
    label.style.backgroundColor = color
    label.textContent = user.name
    caret.append(label)
  }
  return caret
}

/** Tints what somebody else has selected. */
export function renderSelection(user: CaretUser): DecorationAttrs {
  return {
    nodeName: 'span',
    class: 'collaboration-carets__selection',
    style: `background-color: ${tint(caretColor(user), 0x33)}`,
  }
}

/** The colour comes from the other person's page and goes into a style. */
export function caretColor({ color }: CaretUser): string {
  return color && CSS.supports('color', color) ? color : '#ffa500'
}

/** A colour that lets text show through. `alpha` goes up to 255. */
export function tint(color: string, alpha: number): string {
  if (/^#[0-9a-f]{6}$/i.test(color)) return color + alpha.toString(16)
  return `color-mix(in srgb, ${color} ${Math.round(alpha / 2.55)}%, transparent)`
}

const MARGIN = 4
const MOST_WIDTH = 200

/** Turns the names beside carets inwards where they would stick out of the editor. */
export function alignCaretLabels(view: EditorView) {
  // The browser keeps this list from key to key. A selector would look through the whole memo each time.
  const carets = [...view.dom.getElementsByClassName('collaboration-carets__caret')]
  const labels = carets.flatMap(caret => [...caret.children] as HTMLElement[])
  if (!labels.length) return
  const editor = view.dom.getBoundingClientRect()
  const sides = labels.map(label => {
    const caret = label.parentElement!.getBoundingClientRect()
    // As wide as it is with its whole name, also while it rests.
    const width = Math.min(label.scrollWidth, MOST_WIDTH)
    const sticksOutRight = caret.left - 1 + width > editor.right - MARGIN
    const sticksOutLeft = caret.right + 1 - width < editor.left + MARGIN
    return sticksOutRight ? (sticksOutLeft ? 'center' : 'right') : 'left'
  })
  for (const [index, label] of labels.entries()) {
    for (const side of ['right', 'center'])
      label.classList.toggle(`collaboration-carets__label--align-${side}`, sides[index] === side)
  }
}
