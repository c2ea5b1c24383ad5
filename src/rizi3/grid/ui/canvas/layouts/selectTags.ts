import { createRect, createText } from '@visactor/vtable/es/vrender'
import { fieldOptions, type GridField, type GridOption } from '../../../core/index.ts'
import { tagColors } from '../../cells/optionColors.ts'
import { FONT_FAMILY, SIZE } from '../../tokens.ts'
import { type CellLayout, rowOf, textWidth } from './primitives.ts'

const HEIGHT = SIZE.radiusCircle * 2

/** The options of a select cell as coloured tags. */
export function createSelectTagLayout(field: GridField): CellLayout {
  const options = new Map(fieldOptions(field).map(option => [option.optionId, option]))
  return cell => {
    const row = rowOf(cell)
    const ids = Array.isArray(cell.dataValue) ? cell.dataValue : [cell.dataValue]
    let x: number = SIZE.paddingL
    for (const option of ids.flatMap(id => options.get(id as string) ?? [])) {
      if (x >= row.width) break
      x += drawTag(row, option, x) + SIZE.gapSmall
    }
    return { rootContainer: row.group, renderDefault: false }
  }
}

function drawTag({ group, width, height }: ReturnType<typeof rowOf>, option: GridOption, x: number): number {
  const { panel, text: fill } = tagColors(option)
  const most = Math.max(40, width - 2 * SIZE.paddingL)
  const size = Math.min(Math.ceil(textWidth(option.name)) + 2 * SIZE.gapNormal, most)
  const y = (height - HEIGHT) / 2
  group.appendChild(
    createRect({
      x,
      y,
      width: size,
      height: HEIGHT,
      cornerRadius: SIZE.radiusCircle,
      fill: panel,
      pickable: false,
    }),
  )
  group.appendChild(
    createText({
      x: x + SIZE.gapNormal,
      y: height / 2,
      text: option.name,
      fill,
      fontSize: SIZE.fontSizeBody,
      fontFamily: FONT_FAMILY,
      textBaseline: 'middle',
      // The widget measures a little wider, and would cut the last letters.
      maxLineWidth: most - 2 * SIZE.gapNormal,
      ellipsis: '…',
      pickable: false,
    }),
  )
  return size
}
