import type { FieldTypeSpec } from '../../core/index.ts'

export type CellClickDecision =
  'select' | 'edit' | 'panel' | 'toggle' | 'noop' | 'previewText' | 'expandText' | 'editText'

export interface CellClickInput {
  event: 'click' | 'dblclick'
  kind: FieldTypeSpec['input']
  /** The cell was clicked just before. */
  isSecondClick: boolean
  /** The cell's editor or panel is open. */
  isBusy: boolean
  isTouched: boolean
  /** Where the box of a checkbox cell is. */
  isOnBox: boolean
  readOnly: boolean
  /** The cell is edited in a panel. */
  viaPanel: boolean
  /** Not all of the cell's text is visible. */
  textTruncated: boolean
}

/** What a click on a cell does. */
export function decideCellClick(input: CellClickInput): CellClickDecision {
  const { event, kind, isSecondClick, isBusy, isTouched, readOnly, viaPanel, textTruncated } = input
  if (textTruncated && (kind === 'text' || kind === 'longText')) {
    if (event !== 'dblclick') return 'previewText'
    return readOnly ? 'expandText' : 'editText'
  }
  if (readOnly) return 'select'
  if (isBusy) return 'noop'
  if (kind === 'checkbox') return input.isOnBox ? 'toggle' : 'select'
  if (isTouched || event === 'dblclick' || isSecondClick) return viaPanel ? 'panel' : 'edit'
  return 'select'
}
