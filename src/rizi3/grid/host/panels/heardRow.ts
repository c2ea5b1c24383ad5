import type { Cells } from '../../core/index.ts'

let heard: { rowId: string | null; cells: Cells } | undefined

/** Notes what the host is told of a row as it opens it, or of the one that it has open. */
export function noteHeard(rowId: string | null, cells: Cells, isOpening = false): void {
  if (isOpening || heard?.rowId === rowId) heard = { rowId, cells }
}

/** The cells of an open row as the host has last heard of them: its changes were made of those. */
export const heardCells = (rowId: string | null): Cells => (heard?.rowId === rowId ? heard.cells : {})
