import { createGroup, createImage } from '@visactor/vtable/es/vrender'
import { getRuntime, t } from '../../core/index.ts'
import { FONT_FAMILY, getTokens, isCoarsePointer, SIZE } from '../tokens.ts'
import { type CellLayout, textWidth } from './layouts/primitives.ts'

const HEIGHT = 24
const PADDING = 7

/** Whether each row's first cell has a button that opens the row. Under a mouse there is one for the row below it. */
export const showsOpenRow = () => isCoarsePointer() && getRuntime().panels?.rowDetail !== undefined

const labelWidth = () => Math.ceil(textWidth(t('memo.database.row.open'), SIZE.fontSizeDetail)) + 2 * PADDING

/** The room that the button takes at the end of its cell. */
export const openRowRoom = () => (showsOpenRow() ? labelWidth() + SIZE.gapSmall : 0)

export function openRowIcon() {
  const { surfacePrimary, borderLinePrimary, textSecondary } = getTokens()
  const width = labelWidth()
  const label = t('memo.database.row.open').replace(/[&<]/g, sign => `&#${sign.charCodeAt(0)};`)
  const font = `font-family="${FONT_FAMILY.replaceAll('"', "'")}" font-size="${SIZE.fontSizeDetail}"`
  return {
    type: 'svg' as const,
    svg: `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${HEIGHT}"><rect x=".5" y=".5" width="${width - 1}" height="${HEIGHT - 1}" rx="5" fill="${surfacePrimary}" stroke="${borderLinePrimary}"/><text x="${width / 2}" y="${HEIGHT / 2}" text-anchor="middle" dominant-baseline="central" ${font} fill="${textSecondary}">${label}</text></svg>`,
    name: 'grid-row-open',
    width,
    height: HEIGHT,
    positionType: 'right' as const,
    marginLeft: SIZE.gapSmall,
  }
}

/** Adds the button to cells that a layout draws. In all others the widget draws the icon of their column. */
export function withOpenRowIcon(layout: CellLayout): CellLayout {
  return cell => {
    const { width = SIZE.colWidth, height = SIZE.rowHeight } = cell.rect ?? {}
    const drawing = layout({ ...cell, rect: { width: width - openRowRoom(), height } })
    if (!drawing || drawing.renderDefault) return drawing
    const icon = openRowIcon()
    const rootContainer = createGroup({ x: 0, y: 0, width, height, clip: true, pickable: false })
    const place = { x: width - SIZE.paddingL - icon.width, y: (height - icon.height) / 2 }
    rootContainer.appendChild(drawing.rootContainer)
    rootContainer.appendChild(
      createImage({ ...place, width: icon.width, height: icon.height, image: icon.svg, pickable: false }),
    )
    return { ...drawing, rootContainer }
  }
}
