interface Cell {
  attrs?: { readonly [name: string]: unknown }
}

/**
 * The cells of a row in their columns, null where a merged cell reaches. All rows of a table share `reach`: in how many of
 * the next rows each column is taken.
 */
export function spreadCells<T extends Cell>(cells: readonly T[], reach: number[]): (T | null)[] {
  const columns: (T | null)[] = []
  const skipTaken = () => {
    while (reach[columns.length]) {
      reach[columns.length]--
      columns.push(null)
    }
  }
  for (const cell of cells) {
    skipTaken()
    const { colspan = 1, rowspan = 1 } = (cell.attrs ?? {}) as Record<'colspan' | 'rowspan', number>
    for (let at = 0; at < colspan; at++) {
      reach[columns.length] = rowspan - 1
      columns.push(at ? null : cell)
    }
  }
  skipTaken()
  return columns
}
