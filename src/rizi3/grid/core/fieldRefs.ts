import { createEmitter } from '../../../common/createEmitter.ts'
import { type FieldImplementation, getRuntime } from './runtime.ts'

// Kept by implementation: when the host configures another one, its records are loaded anew.
const loaded = new WeakMap<FieldImplementation, readonly unknown[]>()
const loading = new WeakMap<FieldImplementation, Promise<void>>()
const changes = createEmitter()
const NONE: readonly unknown[] = []

/** The implementation that the host gave a field type, such as persons and attachments. */
export function fieldImpl(uidt: string): FieldImplementation | undefined {
  return getRuntime().fields?.[uidt]
}

/** What cells of the type refer to, as far as it is loaded. */
export function fieldRefs(uidt: string): readonly unknown[] {
  const implementation = fieldImpl(uidt)
  return (implementation && loaded.get(implementation)) ?? NONE
}

/** Loads what cells of the type refer to, once. After a failure the next call tries again. */
export function ensureFieldRefs(uidt: string): Promise<void> {
  const implementation = fieldImpl(uidt)
  if (!implementation?.refs) return Promise.resolve()
  const running = loading.get(implementation)
  if (running) return running
  const load = implementation.refs.load().then(
    refs => {
      loaded.set(implementation, refs)
      changes.emit()
    },
    error => {
      loading.delete(implementation)
      throw error
    },
  )
  loading.set(implementation, load)
  return load
}

export const subscribeFieldRefs = changes.subscribe
