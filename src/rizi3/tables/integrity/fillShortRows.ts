import type { Transaction } from '@tiptap/pm/state'
import { TableMap } from '@tiptap/pm/tables'

/** Adds missing cells at the end of their rows, of the type of the row's last cell. */
export function fillShortRows(transaction: Transaction): Transaction {
  const missing: { end: number; count: number }[] = []
  transaction.doc.descendants((table, pos) => {
    if (table.type.spec.tableRole !== 'table') return !table.isTextblock
    const problems = TableMap.get(table).problems ?? []
    if (problems.some(({ type }) => type === 'collision' || type === 'overlong_rowspan')) return false
    table.forEach((row, offset, index) => {
      const count = problems.reduce(
        (sum, problem) => (problem.type === 'missing' && problem.row === index ? sum + problem.n : sum),
        0,
      )
      if (count) missing.push({ end: pos + 1 + offset + row.nodeSize - 1, count })
    })
    return false
  })
  for (const { end, count } of missing.reverse()) {
    const row = transaction.doc.resolve(end).parent
    const type = row.lastChild?.type ?? row.type.schema.nodes.tableCell
    transaction.insert(
      end,
      Array.from({ length: count }, () => type.createAndFill()!),
    )
  }
  return transaction
}
