/** Hears an event of the window until the returned function is called. In Node there is none. */
export function listenToPage<Name extends keyof WindowEventMap>(
  name: Name,
  listener: (event: WindowEventMap[Name]) => void,
  capture = false,
): () => void {
  globalThis.addEventListener?.(name, listener as EventListener, capture)
  return () => globalThis.removeEventListener?.(name, listener as EventListener, capture)
}
