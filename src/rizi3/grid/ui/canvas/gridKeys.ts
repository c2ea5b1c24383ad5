import type { CellInput } from './cellInput.ts'
import type { CellPlace, GridCanvas } from './gridCanvas.ts'

const ARROWS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

interface KeyActions {
  edit(place: CellPlace): void
  clear(): void
  /** Whether letters begin an edit there. */
  isTyped(place: CellPlace): boolean
}

/** What a key does to a table's cells. False leaves it to the text field: Tab beyond the last cell goes on in the page. */
export function pressGridKey(
  event: KeyboardEvent,
  grid: GridCanvas,
  input: CellInput,
  actions: KeyActions,
): boolean {
  const { key, shiftKey, altKey } = event
  const isCommand = event.ctrlKey || event.metaKey
  const place = grid.selected()
  const [right, down] = ARROWS[key] ?? [0, 0]
  if (input.edited()) {
    if (key === 'Escape') input.cancel()
    else if (key === 'Enter' && altKey) input.addLine()
    else if (key === 'Enter' && !shiftKey && (isCommand || !input.takesLines())) {
      if (input.finish()) grid.stepDown()
    } else if (down && !shiftKey && !altKey && !isCommand && input.isTypedLine()) {
      if (input.finish()) grid.step(0, down)
    } else if (key === 'Tab') return !input.finish() || grid.stepInOrder(shiftKey ? -1 : 1, true)
    else return false
    return true
  }
  if (isCommand && key.toLowerCase() === 'a') grid.selectAll()
  else if ((key === 'Delete' || key === 'Backspace') && !isCommand && !altKey) actions.clear()
  else if (right || down) grid.step(right, down, shiftKey, isCommand)
  else if (key === 'Tab') return grid.stepInOrder(shiftKey ? -1 : 1)
  else if (place && (key === 'Enter' || key === 'F2' || (key === ' ' && !actions.isTyped(place)))) {
    actions.edit(place)
  } else return false
  return true
}
