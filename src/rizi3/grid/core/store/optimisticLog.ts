import type { StorePatch } from '../model/patch.ts'

/** A change that people see already and that the server hasn't settled yet. */
export interface PendingPatch {
  readonly seq: number
  /** The name of the write step. */
  readonly step: string
  readonly patch: StorePatch
}

/** The pending changes of a store in the order in which they were made. Numbers are never used twice. */
export function createOptimisticLog() {
  let counter = 0
  const entries = new Map<number, PendingPatch>()
  return {
    push(step: string, patch: StorePatch): number {
      counter++
      entries.set(counter, { seq: counter, step, patch })
      return counter
    },
    /** Removes a settled change and gives what it comes to; null when it isn't there any more. */
    confirm(seq: number, replacement?: StorePatch): { confirmed: [StorePatch] } | null {
      const entry = entries.get(seq)
      if (!entry) return null
      entries.delete(seq)
      return { confirmed: [replacement ?? entry.patch] }
    },
    fail: (seq: number): boolean => entries.delete(seq),
    get: (seq: number): PendingPatch | undefined => entries.get(seq),
    list: (): PendingPatch[] => [...entries.values()],
    rewrite(change: (patch: StorePatch, seq: number) => StorePatch): void {
      for (const entry of entries.values()) {
        const patch = change(entry.patch, entry.seq)
        if (patch !== entry.patch) entries.set(entry.seq, { ...entry, patch })
      }
    },
    size: (): number => entries.size,
    clear: (): void => entries.clear(),
  }
}
