import { createGroup, createImage, createPath, createRect, createText } from '@visactor/vtable/es/vrender'
import { attachments, type CellAddress, type GridAttachment, type GridField, t } from '../../../core/index.ts'
import { findAttachmentController } from '../../attachments/attachmentController.ts'
import { getAttachmentServices } from '../../attachments/attachmentField.ts'
import { fileIconSvg } from '../../attachments/fileIconSvg.ts'
import { fitTiles, type Tile } from '../../attachments/fitTiles.ts'
import { previewUrl } from '../../attachments/previewUrl.ts'
import { loadCachedImage } from '../../cells/imageCache.ts'
import { FONT_FAMILY, getTokens, SIZE } from '../../tokens.ts'
import { type CellLayout, rowOf } from './primitives.ts'

const HEIGHT = 24

/** The files of a cell as small pictures and names, or how far their upload is. */
export function createAttachmentLayout({ tableId, fieldId }: GridField): CellLayout {
  return cell => {
    const services = getAttachmentServices()
    const rowId = cell.table?.getCellOriginRecord(cell.col, cell.row)?.rowId ?? ''
    const address: CellAddress = { tableId, rowId, fieldId }
    const uploads = services && findAttachmentController(address, services)
    const row = rowOf(cell)
    const { textSecondary, textPlaceholder } = getTokens()
    const say = (text: string, fill: string) =>
      row.text(text, { gap: SIZE.paddingL, fill, fontSize: SIZE.fontSizeDetail, maxWidth: row.room(0) })
    const files = attachments(cell.dataValue)
    const drawing = { rootContainer: row.group, renderDefault: false }

    const tasks = uploads?.tasks() ?? []
    const running = tasks.filter(task => task.status !== 'error')
    if (running.length) {
      const progress = running.reduce((sum, task) => sum + task.progress, 0) / running.length
      say(`${Math.round(progress)}% · ${running[0].file.name}`, textSecondary)
      return drawing
    }
    if (tasks.length) {
      say(tasks[0].error ?? '', textSecondary)
      return drawing
    }
    if (!files.length) {
      if (uploads?.isPanelOpen()) say(`+ ${t('memo.database.attachment.add')}`, textPlaceholder)
      return drawing
    }
    const imageOf = (file: GridAttachment) => {
      const url = previewUrl(file, address, services)
      return url ? loadCachedImage(url) : undefined
    }
    const { tiles, hidden } = fitTiles(files, row.room(SIZE.paddingL), file => {
      const image = imageOf(file)
      return image && { width: image.naturalWidth, height: image.naturalHeight }
    })
    for (const [place, tile] of tiles.entries()) {
      const left = row.place(tile.width, place ? SIZE.gapNormal : SIZE.paddingL)
      const group = drawTile(tile, imageOf(tile.file))
      group.setAttributes({ x: left, y: (row.height - HEIGHT) / 2 })
      row.group.appendChild(group)
    }
    if (hidden) {
      const gap = tiles.length ? SIZE.gapNormal : SIZE.paddingL
      row.text(`+${hidden}`, { gap, fill: textSecondary, fontSize: SIZE.fontSizeDetail, maxWidth: 26 })
    }
    return drawing
  }
}

/** Tells a film from a picture. */
function playMark(middle: number) {
  const path = `M${middle - 4} ${HEIGHT / 2 - 6}v12l10 -6z`
  return createPath({ path, fill: '#ffffff', stroke: 'rgba(0,0,0,0.5)', lineWidth: 1, pickable: false })
}

function drawTile({ file, width }: Tile, image: HTMLImageElement | undefined) {
  const { surfacePrimary, borderLinePrimary, textPrimary } = getTokens()
  const common = { pickable: false, cornerRadius: 5 }
  const group = createGroup({ width, height: HEIGHT, clip: true, ...common })
  const frame = { width: width - 1, height: HEIGHT - 1, x: 0.5, y: 0.5, lineWidth: 1 }
  if (image) {
    // It fills its tile, and what stands over is cut off.
    const scale = Math.max(width / image.naturalWidth, HEIGHT / image.naturalHeight)
    const size = { width: image.naturalWidth * scale, height: image.naturalHeight * scale }
    const at = { x: (width - size.width) / 2, y: (HEIGHT - size.height) / 2 }
    group.appendChild(createImage({ ...at, ...size, image, pickable: false }))
    group.appendChild(createRect({ ...frame, ...common, fill: false, stroke: borderLinePrimary }))
    if (file.type === 'Video') group.appendChild(playMark(width / 2))
  } else {
    group.appendChild(createRect({ ...frame, ...common, fill: surfacePrimary, stroke: borderLinePrimary }))
    const x = file.type === 'File' ? 5 : (width - 14) / 2
    const icon = { x, y: 5, width: 14, height: 14, image: fileIconSvg(file) }
    group.appendChild(createImage({ ...icon, pickable: false }))
  }
  if (file.type === 'File') {
    group.appendChild(
      createText({
        x: 23,
        y: HEIGHT / 2,
        text: file.fileName,
        fill: textPrimary,
        fontSize: SIZE.fontSizeDetail,
        fontFamily: FONT_FAMILY,
        textBaseline: 'middle',
        maxLineWidth: Math.max(0, width - 29),
        ellipsis: '…',
        pickable: false,
      }),
    )
  }
  return group
}
