import { base64ToBytes } from '../../../common/base64.ts'
import type { GridExportSnapshot } from '../../grid/ui/export/captureGridSnapshot.ts'

const PHOTO_EXPORT_START =
  /^<div data-memo-export-format="photo"(?: data-memo-grid-export="(?<snapshots>[^"]*)")?>/
const PHOTO_EXPORT_END = '</div>'

/** Reads the HTML of a memo that was wrapped together with what its databases showed. Null for any other HTML. */
export function parsePhotoExport(text: string): { html: string; snapshots?: GridExportSnapshot[] } | null {
  const start = PHOTO_EXPORT_START.exec(text)
  if (!start || !text.endsWith(PHOTO_EXPORT_END)) return null
  const html = text.slice(start[0].length, -PHOTO_EXPORT_END.length)
  const stored = start.groups?.snapshots
  if (stored === undefined) return { html }
  const snapshots: unknown = JSON.parse(decodeURIComponent(stored))
  if (!Array.isArray(snapshots)) throw new Error('Database 导出内容不一致')
  return { html, snapshots }
}

const PNG_HEADER_PREFIX = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]

/** The size of a PNG in pixels, read from its first bytes alone. */
export function readPngDataUrlSize(dataUrl: string): { width: number; height: number } | null {
  const comma = dataUrl.indexOf(',')
  if (comma < 0) return null
  try {
    const header = new DataView(base64ToBytes(dataUrl.slice(comma + 1, comma + 33)).buffer)
    if (PNG_HEADER_PREFIX.some((byte, at) => header.getUint8(at) !== byte)) return null
    const width = header.getUint32(16)
    const height = header.getUint32(20)
    return width && height ? { width, height } : null
  } catch {
    // No Base64, or too short.
    return null
  }
}
