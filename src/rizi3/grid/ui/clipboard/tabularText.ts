/** Rows of cells as spreadsheets write them: cells parted by tabs, quoted where they hold tabs or line breaks. */
export function toTabularText(rows: readonly (readonly string[])[]): string {
  return rows.map(row => row.map(quoted).join('\t')).join('\n')
}

const quoted = (cell: string) => (/^"|[\t\n\r]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell)

/** Reads such rows. An empty line at the end is none. */
export function parseTabularText(text: string): string[][] {
  const rows: string[][] = []
  let row: string[] = []
  let cell = ''
  let isQuoted = false
  const endCell = () => {
    row.push(cell)
    cell = ''
  }
  const endRow = () => {
    endCell()
    rows.push(row)
    row = []
  }
  for (let place = 0; place < text.length; place++) {
    const sign = text[place]
    if (isQuoted) {
      if (sign !== '"') cell += sign
      else if (text[place + 1] === '"') cell += text[++place]
      else isQuoted = false
    } else if (sign === '"' && !cell) isQuoted = true
    else if (sign === '\t') endCell()
    else if (sign === '\n' || sign === '\r') {
      if (sign === '\r' && text[place + 1] === '\n') place++
      endRow()
    } else cell += sign
  }
  endRow()
  const isBlank = (cells: readonly string[]) => cells.length === 1 && !cells[0]
  while (rows.length > 1 && isBlank(rows[rows.length - 1])) rows.pop()
  return rows
}
