export interface Emitter<Event> {
  emit(event: Event): void
  /** Calls the listener with each event until the returned function is called. */
  subscribe(listener: (event: Event) => void): () => void
}

/** Tells everybody who listens. A listener may subscribe and leave while it is being told. */
export function createEmitter<Event = void>(): Emitter<Event> {
  const listeners = new Set<(event: Event) => void>()
  return {
    emit(event) {
      for (const listener of [...listeners]) listener(event)
    },
    subscribe(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
