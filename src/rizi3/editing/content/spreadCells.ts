interface Cell {
  attrs?: { readonly [name: string]: unknown }
}

/**
 * Rows of cells with a place for each column: null where a merged cell reaches. Texts have no merged cells, and what follows one
 * would stand below other titles.
 */
export function spreadCells<T extends Cell>(rows: readonly (readonly T[])[]): (T | null)[][] {
  const places: (T | null)[][] = rows.map(() => [])
  for (const [top, cells] of rows.entries()) {
    let column = 0
    for (const cell of cells) {
      const { colspan = 1, rowspan = 1 } = (cell.attrs ?? {}) as { colspan?: number; rowspan?: number }
      while (places[top][column] !== undefined) column++
      for (const row of places.slice(top, top + rowspan))
        for (let at = 0; at < colspan; at++) row[column + at] = null
      places[top][column] = cell
    }
  }
  // Rows that lack cells have gaps.
  return places.map(row => Array.from(row, cell => cell ?? null))
}
