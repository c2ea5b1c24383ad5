import type { GridPersistence } from '../storage/persistence.ts'

/** Reads a table again whenever another tab has changed it, as often as needed and no more. Gives what stops it. */
export function followOtherTabs(
  { onOtherTabs }: Pick<GridPersistence, 'onOtherTabs'>,
  tableId: string,
  read: () => Promise<unknown>,
): () => void {
  let isDue = false
  let isReading = false
  let isOver = false

  async function readAgain() {
    isDue = true
    if (isReading) return
    isReading = true
    while (isDue && !isOver) {
      isDue = false
      await read()
    }
    isReading = false
  }

  const stop = onOtherTabs(tableId, () => void readAgain())
  return () => {
    isOver = true
    stop()
  }
}
