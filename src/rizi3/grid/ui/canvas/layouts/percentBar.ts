import { getTokens, SIZE } from '../../tokens.ts'
import { type CellLayout, rowOf } from './primitives.ts'

/** A fraction as a bar with its per cent. */
export function createPercentLayout(): CellLayout {
  return cell => {
    const row = rowOf(cell)
    const { backgroundFourth, textBrand, textSecondary } = getTokens()
    const value = Number(cell.dataValue)
    const fraction = Number.isFinite(value) ? Math.min(Math.max(value, 0), 1) : 0
    const width = Math.max(40, row.width - 80)
    row.rect({ gap: SIZE.paddingL, width, height: 6, radius: 3, fill: backgroundFourth })
    if (fraction > 0) {
      row.back(width)
      const filled = Math.max(2, width * fraction)
      row.rect({ gap: 0, width: filled, height: 6, radius: 3, fill: textBrand })
      row.back(filled - width)
    }
    row.text(`${Math.round(fraction * 100)}%`, {
      gap: SIZE.gapNormal,
      fill: textSecondary,
      fontSize: SIZE.fontSizeDetail,
      maxWidth: 40,
    })
    return { rootContainer: row.group, renderDefault: false }
  }
}
