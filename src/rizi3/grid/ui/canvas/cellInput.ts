import { getScrollerBounds } from '../../../ui/scrolling/getScrollerBounds.ts'
import { saveBeforeLeaving } from '../saveBeforeLeaving.ts'
import { SIZE } from '../tokens.ts'
import type { CellPlace } from './gridCanvas.ts'

interface CellInputOptions {
  /** The element over the canvas that the editor stands in. */
  layer: HTMLElement
  /** Where a cell is now, in pixels of the layer; null when it isn't shown. */
  rectOf(place: CellPlace): { left: number; top: number; width: number; height: number } | null
  /** Whether it is the row below the others, which has no frame but that of the text field. */
  isEmptyRow(rowId: string): boolean
  /** What can be typed into the cell: its text, or null when it has no text editor. */
  textOf(place: CellPlace): string | null
  /** Told of letters that are typed on a selected cell without a text editor. */
  onLetters(place: CellPlace, letters: string): void
  /** The phone's keyboard for a cell. */
  inputModeOf(place: CellPlace): 'text' | 'decimal'
  /** What screen readers say of a cell. */
  labelOf(place: CellPlace): string
  /** Stores what was typed in place of `seed`. False keeps the editor open: the cell can't hold it. */
  commit(place: CellPlace, text: string, seed: string): boolean
  onEditingChange(isEditing: boolean): void
}

interface EditOptions {
  /** The edit began without text: letters on a selected cell replace what it held. */
  isReplaced?: boolean
  /** It began with such letters. A cell that was opened stays open without them, and a phone's keyboard with it. */
  isTyped?: boolean
  /** Enter begins a new line in a long text, and leaves a short one. */
  takesLines?: boolean
}

export type CellInput = ReturnType<typeof createCellInput>

const MOST_HEIGHT = 240

/**
 * The text field that has the focus of a grid. As long as nothing is edited it is invisible and empty, and lies over the
 * selected cell, so that the first letter typed, or an IME's first composition, already goes into it.
 */
export function createCellInput(options: CellInputOptions) {
  const { layer, rectOf, isEmptyRow, textOf, onLetters, inputModeOf, labelOf, commit, onEditingChange } =
    options
  const input = document.createElement('textarea')
  Object.assign(input, { className: 'grid-cell-input', rows: 1, spellcheck: false, autocomplete: 'off' })
  layer.append(input)
  let selected: CellPlace | null = null
  /** The cell that is edited, with its text before the edit. It may not be the selected one any more. */
  let edited: ({ place: CellPlace; seed: string } & EditOptions) | null = null
  /** What is typed stands in one line. */
  let isLine = true

  function show() {
    const isNext = selected !== null && isEmptyRow(selected.rowId) && input.matches(':focus')
    input.style.opacity = edited || isNext ? '' : '0'
    input.style.pointerEvents = edited ? '' : 'none'
    // A selected cell brings up no keyboard on a touch device, an edited one does.
    input.inputMode = edited ? inputModeOf(edited.place) : 'none'
    label()
    position()
  }

  function label() {
    const place = edited?.place ?? selected
    input.ariaLabel = place && labelOf(place)
  }

  function position() {
    const place = edited?.place ?? selected
    const rect = place && rectOf(place)
    if (!rect) return
    const { left, width } = rect
    let { top, height } = rect
    input.style.width = `${width + 1}px`
    // Nothing is measured otherwise: that makes the browser lay out the page.
    if (edited) {
      // What is typed stays in sight while the table scrolls.
      const lowest = Math.max(layer.clientHeight - height, SIZE.headerHeight)
      if (!isEmptyRow(edited.place.rowId)) top = Math.min(Math.max(top, SIZE.headerHeight), lowest)
      input.style.height = '0'
      isLine = input.scrollHeight <= SIZE.rowHeight
      height = Math.min(Math.max(input.scrollHeight + 2, height), MOST_HEIGHT)
    }
    Object.assign(input.style, { left: `${left - 1}px`, top: `${top - 1}px`, height: `${height + 1}px` })
  }

  function open(place: CellPlace, seed: string, options: EditOptions) {
    edited = { place, seed, ...options }
    keepCaretAtDoubleClick(input)
    show()
    onEditingChange(true)
  }

  function begin(place: CellPlace, takesLines = false) {
    const text = textOf(place)
    if (text === null || !finish()) return
    input.value = text
    open(place, text, { takesLines, isReplaced: !text })
    focus()
    input.setSelectionRange(input.value.length, input.value.length)
  }

  function close() {
    edited = null
    input.value = ''
    input.removeAttribute('aria-invalid')
    show()
    onEditingChange(false)
  }

  const isChanged = ({ seed }: { seed: string }) => input.value !== seed.replace(/\r\n?/g, '\n')

  /** Ends the edit and stores its text. False while the cell can't hold it. */
  function finish(): boolean {
    if (!edited) return true
    if (isChanged(edited) && !commit(edited.place, input.value, edited.seed)) {
      input.setAttribute('aria-invalid', 'true')
      return false
    }
    close()
    return true
  }

  function focus() {
    input.focus({ preventScroll: true })
  }

  /** Stores what was typed so far, and leaves the editor open. */
  const endSaving = saveBeforeLeaving(() => {
    if (!edited || !isChanged(edited)) return true
    const isStored = commit(edited.place, input.value, edited.seed)
    if (isStored) edited.seed = input.value
    return isStored
  })

  /** Passes letters on that no text editor takes: those of an IME once they are chosen. */
  function takeLetters() {
    const letters = input.value
    // Whoever takes back a composed word wants the text that it replaced.
    if (edited?.isTyped && !letters) return close()
    if (edited || !letters) return
    input.value = ''
    show()
    if (selected) onLetters(selected, letters)
  }

  // Where the field with the focus has nothing to undo, browsers undo here: that would empty the selected cell. And the field
  // still has the undo steps of cells that were edited before: redo would bring their words into this one.
  input.addEventListener('beforeinput', event => {
    const isBefore = edited
      ? event.inputType === 'historyUndo' && !edited.isReplaced && !isChanged(edited)
      : event.inputType.startsWith('history')
    if (isBefore) event.preventDefault()
  })
  input.addEventListener('compositionend', takeLetters)
  input.addEventListener('input', event => {
    input.removeAttribute('aria-invalid')
    const { inputType, isComposing } = event as InputEvent
    // Whoever takes back all letters wants the text that they replaced.
    if (edited?.isReplaced && inputType === 'historyUndo' && !input.value) return close()
    if (edited) return position()
    // The first letter: what the cell held is replaced.
    const text = selected && textOf(selected)
    if (selected && text !== null) open(selected, text, { isReplaced: true, isTyped: true })
    else if (isComposing) input.style.opacity = ''
    else takeLetters()
  })
  input.addEventListener('blur', () => {
    // Another window or the clipboard's menu may have taken the focus for a moment.
    if (document.hasFocus()) finish()
    show()
  })
  input.addEventListener('focus', show)
  show()

  return {
    element: input,
    begin,
    finish,
    focus,
    position,
    /** Tells screen readers what the cell holds now. */
    label,
    /** Scrolls the page to the selected cell, with room for the table's header above it. */
    reveal() {
      const { top, bottom } = input.getBoundingClientRect()
      const { scroller, ...view } = getScrollerBounds(layer)
      const above = Math.min(top - SIZE.headerHeight - view.top, 0)
      scroller.scrollBy(0, above || Math.max(bottom - view.bottom, 0))
    },
    cancel() {
      if (edited) close()
    },
    /** The cell that is edited. */
    edited: () => edited?.place ?? null,
    /** Spreadsheets begin a line with Alt+Enter. Browsers do so only on a Mac. */
    addLine: () => document.execCommand('insertText', false, '\n'),
    takesLines: () => edited?.takesLines === true,
    /** Whether somebody types a line over what the cell held: the arrow keys up and down lead on. */
    isTypedLine: () => edited?.isReplaced === true && isLine,
    /** Whether somebody has left an edit that couldn't be stored, or went elsewhere with it open. */
    isLeft: () => edited !== null && (input.hasAttribute('aria-invalid') || !input.matches(':focus')),
    /** Follows the selection. What is typed elsewhere is stored first; false when its cell can't hold it. */
    moveTo(next: CellPlace | null): boolean {
      const isElsewhere = edited?.place.rowId !== next?.rowId || edited?.place.fieldId !== next?.fieldId
      const isFinished = !edited || !isElsewhere || finish()
      selected = next
      show()
      return isFinished
    },
    dispose() {
      // Whoever leaves while typing has still typed it.
      finish()
      endSaving()
      input.remove()
    },
  }
}

/** The second press of the double click that opens an editor would select a word, and the next letter replace it. */
export function keepCaretAtDoubleClick(editor: HTMLElement) {
  editor.addEventListener('mousedown', ignoreSecondPress, { capture: true, once: true })
}

function ignoreSecondPress(event: MouseEvent) {
  if (event.detail > 1) event.preventDefault()
}
