import { type CellValue, type GridField, specOf } from '../../core/index.ts'
import { isOpenableUrl } from '../cells/links.ts'
import { SIZE } from '../tokens.ts'
import type { CellPress } from './gridCanvas.ts'
import { textWidth } from './layouts/primitives.ts'
import { layoutLinkSegments } from './layouts/textLinks.ts'

/**
 * The address that a click opens. Where cells can be edited, a link amid words needs Ctrl or Cmd, and beside the text of a
 * web address the click selects the cell.
 */
export function pressedLink(
  press: CellPress,
  field: GridField,
  value: CellValue,
  isEditable: boolean,
): string | undefined {
  const { event, x, y, width, height } = press
  const isPlain = isEditable && !event.metaKey && !event.ctrlKey
  const text = String(value ?? '')
  const { input } = specOf(field.uidt)
  if (input === 'url') {
    if (!isOpenableUrl(text)) return undefined
    const start = SIZE.paddingL + SIZE.urlIcon + SIZE.gapSmall
    const end = Math.min(start + textWidth(text, SIZE.fontSizeDetail), width - SIZE.gapSmall)
    return isPlain && (x < start - 2 || x > end + 4) ? undefined : text.trim()
  }
  if (isPlain || (input !== 'text' && input !== 'longText')) return undefined
  return layoutLinkSegments(text, width, height).find(
    each => x >= each.x && x <= each.x + each.width && y >= each.y && y < each.y + each.height,
  )?.href
}
