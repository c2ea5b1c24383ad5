/**
 * The names beside what others have selected in tables. A table scrolls in a box that would cut them off above its first
 * row, so each is shown as a copy outside of that box.
 */
export function createTableSelectionLabelOverlays(root: HTMLElement) {
  const overlays = new Map<HTMLElement, HTMLElement>()
  const resizes = new ResizeObserver(() => schedule())
  let stopListening: (() => void) | null = null
  let frame = 0

  function schedule() {
    frame ||= requestAnimationFrame(() => {
      frame = 0
      scan()
      for (const [label, overlay] of overlays) place(label, overlay)
    })
  }

  function scan() {
    const labels = new Set(root.querySelectorAll<HTMLElement>(`${LABEL} .collaboration-carets__label`))
    for (const [label, overlay] of overlays) {
      if (labels.has(label) && overlay.parentElement === frameOf(label)) continue
      overlay.remove()
      overlays.delete(label)
    }
    for (const label of labels) {
      const table = frameOf(label)
      if (!table || overlays.has(label)) continue
      const overlay = label.cloneNode(true) as HTMLElement
      overlay.className = 'collaboration-carets__label collaboration-carets__table-label-overlay'
      overlay.contentEditable = 'false'
      overlay.dataset.exportExclude = ''
      table.append(overlay)
      overlays.set(label, overlay)
      for (const selector of ['td, th', '.tableWrapper']) resizes.observe(label.closest(selector)!)
    }
  }

  function end() {
    cancelAnimationFrame(frame)
    frame = 0
    stopListening?.()
    stopListening = null
    resizes.disconnect()
    for (const overlay of overlays.values()) overlay.remove()
    overlays.clear()
  }

  return {
    /** To be called whenever the editor was drawn. `isActive` says whether anybody has selected something in a table. */
    update(isActive: boolean) {
      if (!isActive) return stopListening ? end() : undefined
      stopListening ??= listen(root, schedule)
      schedule()
    },
    destroy: end,
  }
}

const LABEL = '.collaboration-carets__table-selection-label'

function frameOf(label: HTMLElement): HTMLElement | null {
  return label.closest<HTMLElement>('[data-content-type="table"]')
}

function listen(root: HTMLElement, schedule: () => void): () => void {
  root.addEventListener('scroll', schedule, { capture: true, passive: true })
  addEventListener('resize', schedule)
  return () => {
    root.removeEventListener('scroll', schedule, { capture: true })
    removeEventListener('resize', schedule)
  }
}

const GAP = 2
const MOST_WIDTH = 200

/** On top of the first selected cell, and inside the part of the table that can be seen. */
function place(label: HTMLElement, overlay: HTMLElement) {
  const [cell, table, box] = [label.closest('td, th'), frameOf(label), label.closest('.tableWrapper')].map(
    element => element!.getBoundingClientRect(),
  )
  const left = Math.max(cell.left, box.left)
  overlay.hidden = cell.right <= box.left || cell.left >= box.right
  overlay.style.left = `${left - table.left + GAP}px`
  overlay.style.maxWidth = `${Math.max(0, Math.min(MOST_WIDTH, box.right - left))}px`
  overlay.style.top = `${cell.top - table.top - GAP}px`
}
