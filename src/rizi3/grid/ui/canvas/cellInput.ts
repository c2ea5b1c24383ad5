import type { CellPlace } from './gridCanvas.ts'

interface CellInputOptions {
  /** The element over the canvas that the editor stands in. */
  layer: HTMLElement
  /** Where a cell is now, in pixels of the layer; null when it isn't shown. */
  rectOf(place: CellPlace): { left: number; top: number; width: number; height: number } | null
  /** What can be typed into the cell: its text, or null when it has no text editor. */
  textOf(place: CellPlace): string | null
  /** Stores what was typed. False keeps the editor open, because the cell can't hold it. */
  commit(place: CellPlace, text: string): boolean
  onEditingChange(isEditing: boolean): void
}

export type CellInput = ReturnType<typeof createCellInput>

const MOST_HEIGHT = 240

/**
 * The text field that has the focus of a grid. As long as nothing is edited it is invisible and empty, and lies over the
 * selected cell, so that the first letter typed, or an IME's first composition, already goes into it.
 */
export function createCellInput(options: CellInputOptions) {
  const { layer, rectOf, textOf, commit, onEditingChange } = options
  const input = document.createElement('textarea')
  Object.assign(input, { className: 'grid-cell-input', rows: 1, spellcheck: false, autocomplete: 'off' })
  layer.append(input)
  let place: CellPlace | null = null
  /** The text before the edit; null while nothing is edited. */
  let seed: string | null = null

  function show() {
    const isEditing = seed !== null
    input.style.opacity = isEditing ? '' : '0'
    input.style.pointerEvents = isEditing ? '' : 'none'
    // A selected cell brings up no keyboard on a touch device, an edited one does.
    input.inputMode = isEditing ? 'text' : 'none'
    position()
  }

  function position() {
    const rect = place && rectOf(place)
    if (!rect) return
    const { left, top, width, height } = rect
    Object.assign(input.style, { left: `${left - 1}px`, top: `${top - 1}px`, width: `${width + 1}px` })
    input.style.height = '0'
    const fitted = seed === null ? height : Math.min(Math.max(input.scrollHeight + 2, height), MOST_HEIGHT)
    input.style.height = `${fitted + 1}px`
  }

  function begin(at: CellPlace, typed?: string) {
    const text = textOf(at)
    if (text === null || (seed !== null && !finish())) return
    place = at
    seed = text
    input.value = typed ?? text
    input.removeAttribute('aria-invalid')
    show()
    focus()
    input.setSelectionRange(input.value.length, input.value.length)
    onEditingChange(true)
  }

  function close() {
    seed = null
    input.value = ''
    show()
    onEditingChange(false)
  }

  /** Ends the edit and stores its text. False while the cell can't hold it. */
  function finish(): boolean {
    if (seed === null) return true
    const isChanged = input.value !== seed.replace(/\r\n?/g, '\n')
    if (isChanged && place && !commit(place, input.value)) {
      input.setAttribute('aria-invalid', 'true')
      return false
    }
    close()
    return true
  }

  function focus() {
    input.focus({ preventScroll: true })
  }

  /** Stores what was typed so far: a phone may end a hidden page without a word. */
  function saveIfHidden() {
    const isChanged = seed !== null && input.value !== seed.replace(/\r\n?/g, '\n')
    const isHidden = document.visibilityState === 'hidden'
    if (isHidden && isChanged && place && commit(place, input.value)) seed = input.value
  }
  document.addEventListener('visibilitychange', saveIfHidden)

  input.addEventListener('input', () => {
    input.removeAttribute('aria-invalid')
    if (seed !== null) return position()
    // The first letter: what the cell held is replaced.
    const text = place && textOf(place)
    if (text === null) {
      input.value = ''
      return
    }
    seed = text
    show()
    onEditingChange(true)
  })
  input.addEventListener('blur', () => {
    // Another window or the clipboard's menu may have taken the focus for a moment.
    if (document.hasFocus()) finish()
  })
  show()

  return {
    element: input,
    begin,
    finish,
    focus,
    position,
    cancel() {
      if (seed !== null) close()
    },
    isEditing: () => seed !== null,
    hasFocus: () => input.matches(':focus'),
    place: () => place,
    /** Follows the selection, and the cell that is edited when its ids change. */
    moveTo(next: CellPlace | null) {
      place = next
      show()
    },
    dispose() {
      // Whoever leaves while typing has still typed it.
      finish()
      document.removeEventListener('visibilitychange', saveIfHidden)
      input.remove()
    },
  }
}
