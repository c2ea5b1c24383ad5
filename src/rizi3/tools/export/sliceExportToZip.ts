import type { CaptureResult } from '@zumer/snapdom'
import { Zip, ZipPassThrough } from 'fflate'
import { saveFile } from '../../../common/saveFile.ts'
import type { PixelSize } from './canvasLimits.ts'
import { canvasToPng } from './canvasToPng.ts'

/** Every browser draws a canvas of this size. */
const EXPORT_SLICE_MAX_HEIGHT = 8192
const EXPORT_SLICE_MAX_AREA = 4096 * 4096

/** Saves a capture that is too large for one picture as an archive of pictures, from top to bottom. */
export async function sliceExportToZip(
  capture: CaptureResult,
  size: PixelSize,
  scale: number,
  fileName: string,
): Promise<{ fileName: string; partCount: number }> {
  const width = Math.ceil(size.width / scale)
  const height = Math.ceil(size.height / scale)
  const mostPixels = Math.min(EXPORT_SLICE_MAX_HEIGHT, Math.floor(EXPORT_SLICE_MAX_AREA / size.width))
  if (mostPixels < scale) throw new Error(`PNG 宽度 ${size.width}px 超出分图容量，请缩小导出宽度或改用 PDF`)
  const partCount = Math.ceil(height / Math.floor(mostPixels / scale))
  // All of a height: else the last one may show nothing but the lower margin.
  const sliceHeight = Math.ceil(height / partCount)
  const baseName = fileName.replace(/\.png$/i, '')

  const chunks: Uint8Array<ArrayBuffer>[] = []
  const zip = new Zip((error, chunk) => {
    if (error) throw error
    chunks.push(chunk as Uint8Array<ArrayBuffer>)
  })
  const { contentX, contentY } = capture.meta
  for (let part = 1; part <= partCount; part++) {
    const top = (part - 1) * sliceHeight
    const crop = { x: contentX, y: contentY + top, width, height: Math.min(sliceHeight, height - top) }
    const png = await canvasToPng(await capture.toCanvas({ scale, dpr: 1, crop }))
    if (!png) throw new Error(`第 ${part}/${partCount} 张 PNG 生成失败，请改用 PDF 导出`)
    const entry = new ZipPassThrough(`${baseName}-${String(part).padStart(2, '0')}.png`)
    zip.add(entry)
    entry.push(new Uint8Array(await png.arrayBuffer()), true)
  }
  zip.end()
  saveFile(new Blob(chunks, { type: 'application/zip' }), `${baseName}.zip`)
  return { fileName: `${baseName}.zip`, partCount }
}
