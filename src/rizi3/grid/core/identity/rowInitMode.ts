/** Who makes the first rows of a new table: the server together with the table, or this device. */
export type RowInitMode = 'server' | 'local'

const keyOf = (cacheKey: string, localId: string) => `orvik_grid_init_${cacheKey}:${localId}`

/** What was decided for a block; nothing when that hasn't happened on this device. */
export function readRowInitMode(cacheKey: string, localId: string): RowInitMode | undefined {
  try {
    const mode = localStorage.getItem(keyOf(cacheKey, localId))
    return mode === 'server' || mode === 'local' ? mode : undefined
  } catch {
    return undefined
  }
}

/** Decides it for a new block, once and for all. */
export function resolveRowInitMode(cacheKey: string | undefined, localId: string): RowInitMode {
  if (!cacheKey || !localId) return 'local'
  const known = readRowInitMode(cacheKey, localId)
  if (known) return known
  try {
    localStorage.setItem(keyOf(cacheKey, localId), navigator.onLine === false ? 'local' : 'server')
  } catch {
    return 'local'
  }
  return readRowInitMode(cacheKey, localId) ?? 'local'
}
