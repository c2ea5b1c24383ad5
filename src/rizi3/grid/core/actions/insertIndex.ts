import type { GridField } from '../model/field.ts'

export interface InsertRequest {
  /** The field beside which a new one goes; the end without one. */
  anchorFieldId?: string
  position?: 'left' | 'right'
}

/** Where a new field goes; nothing when that is the end. The primary field stays first. */
export function resolveInsertIndex(
  fields: readonly GridField[],
  { anchorFieldId, position }: InsertRequest,
): number | undefined {
  if (!anchorFieldId) return undefined
  const anchor = fields.findIndex(field => field.fieldId === anchorFieldId)
  if (anchor < 0) {
    console.warn(`[grid] 建列锚点 ${anchorFieldId} 不在当前列里，加到末尾`)
    return undefined
  }
  if (position !== 'left') return anchor + 1
  if (!fields[anchor].isPrimary) return anchor
  console.warn('[grid] 主字段钉首：左侧插入改为插到主字段右侧')
  return anchor + 1
}
