/** On in a development build, and where a developer sets the entry "BAB_DRAG_DEBUG" of the local storage to "1". */
export function isBlockDragLogged(): boolean {
  if (import.meta.env.DEV) return true
  try {
    return localStorage.getItem('BAB_DRAG_DEBUG') === '1'
  } catch {
    // Browsers can forbid storage.
    return false
  }
}

/** Writes a step of a block drag to the console while the diagnostics are on. */
export function logBlockDrag(step: string, ...details: unknown[]) {
  if (isBlockDragLogged()) console.log('[block-drag]', step, ...details)
}
