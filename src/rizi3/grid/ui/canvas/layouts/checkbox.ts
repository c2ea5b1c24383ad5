import { createPath } from '@visactor/vtable/es/vrender'
import { getTokens, SIZE } from '../../tokens.ts'
import { type CellLayout, rowOf } from './primitives.ts'

/**
 * A checkbox drawn from the stored value. The widget's own checkbox cells keep a state of their own, which undo and other
 * people's changes don't reach.
 */
export function createCheckboxLayout(isDisabled: boolean): CellLayout {
  return cell => {
    const row = rowOf(cell)
    const tokens = getTokens()
    const isChecked = cell.dataValue === true || cell.dataValue === 'true'
    row.group.setAttribute('opacity', isDisabled ? 0.45 : 1)
    const x = row.rect({
      gap: SIZE.paddingL,
      width: SIZE.checkbox,
      height: SIZE.checkbox,
      radius: 4,
      fill: isChecked ? tokens.textBrand : tokens.surfacePrimary,
      stroke: isChecked ? tokens.textBrand : tokens.scrollbarColor,
    })
    if (isChecked) {
      const y = (row.height - SIZE.checkbox) / 2
      row.group.appendChild(
        createPath({
          x: x + 1,
          y: y + 1,
          path: 'M3 7.4 L5.7 10.1 L11 4.4',
          stroke: tokens.onBrand,
          lineWidth: 2,
          lineCap: 'round',
          lineJoin: 'round',
          fill: false,
          pickable: false,
        }),
      )
    }
    return { rootContainer: row.group, renderDefault: false }
  }
}
