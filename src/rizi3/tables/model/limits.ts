export const TABLE_MAX_ROWS = 100
export const TABLE_MAX_COLUMNS = 200

export function canAddTableRow(count: number): boolean {
  return count < TABLE_MAX_ROWS
}

export function canAddTableColumn(count: number): boolean {
  return count < TABLE_MAX_COLUMNS
}

/** Says why nothing was inserted. The caller cancels the insertion. */
export function warnTableLimit(kind: 'row' | 'column', count: number) {
  const [name, most] = kind === 'row' ? ['行', TABLE_MAX_ROWS] : ['列', TABLE_MAX_COLUMNS]
  console.warn(`[TableLimits] 表格${name}数已达上限 ${most}（当前 ${count}），本次新增已取消。`)
}
