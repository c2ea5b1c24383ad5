import { isOpenableUrl } from '../../cells/links.ts'
import { fieldTypeIcon } from '../../fieldTypeIcon.ts'
import { getTokens, SIZE } from '../../tokens.ts'
import { type CellLayout, rowOf } from './primitives.ts'

/** A web address with its icon. Other text is drawn plainly. */
export function createUrlLayout(): CellLayout {
  return cell => {
    const text = String(cell.dataValue ?? '')
    if (!isOpenableUrl(text)) return undefined
    const row = rowOf(cell)
    const image = fieldTypeIcon('URL', 'placeholder')
    if (image) row.image({ gap: SIZE.paddingL, width: SIZE.urlIcon, height: SIZE.urlIcon, image })
    row.text(text, {
      gap: image ? SIZE.gapSmall : SIZE.paddingL,
      fill: getTokens().textBrand,
      fontSize: SIZE.fontSizeDetail,
      maxWidth: Math.max(40, row.room(SIZE.gapSmall)),
    })
    return { rootContainer: row.group, renderDefault: false }
  }
}
