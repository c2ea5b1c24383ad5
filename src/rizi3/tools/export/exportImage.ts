import { snapdom } from '@zumer/snapdom'
import { saveFile } from '../../../common/saveFile.ts'
import { Platform } from '../../shell/platform.ts'
import { canvasFit, exceedsCanvasLimit, exportCaptureSize } from './canvasLimits.ts'
import { canvasToPng } from './canvasToPng.ts'
import { acquireExportLock } from './exportLock.ts'
import {
  DEFAULTS,
  type MemoExportOptions,
  normalizeExportFileName,
  paperFormatWidth,
} from './exportOptions.ts'
import { closeExportPage, openExportPage } from './exportPage.ts'
import { sliceExportToZip } from './sliceExportToZip.ts'

type PngExportResult =
  | {
      ok: true
      fileName: string
      /** How many pictures could not be shown. */
      failedImageCount: number
      canvas?: HTMLCanvasElement
      /** Of an archive of several pictures. */
      partCount?: number
      /** The PNG, in the native app: it can't take a download. */
      dataUrl?: string
    }
  | { ok: false; fileName: string; error: unknown }

interface PendingExport {
  options: MemoExportOptions
  promise: Promise<PngExportResult>
  resolve(result: PngExportResult): void
  timer?: ReturnType<typeof setTimeout>
}

let pending: PendingExport | undefined
let running: Promise<PngExportResult> | undefined

/**
 * Exports the memo as a PNG, or as a zip archive of several where it is too long for one. Requests that come close
 * together become one export, and those that come while it runs get its result.
 */
export async function exportEditorPngDebounced(options: MemoExportOptions = {}): Promise<PngExportResult> {
  const isOfSnapshot = options.sourceSnapshot !== undefined
  const isPendingAlone = pending && (isOfSnapshot || pending.options.sourceSnapshot)
  if (isPendingAlone || (running && isOfSnapshot)) {
    await (running ?? pending?.promise)
    return exportEditorPngDebounced(options)
  }
  if (running) return running
  pending ??= createPending()
  const record = pending
  Object.assign(record.options, options)
  clearTimeout(record.timer)
  record.timer = setTimeout(run, Math.max(0, record.options.debounceMs ?? DEFAULTS.debounceMs), record)
  return record.promise
}

function createPending(): PendingExport {
  let resolve: PendingExport['resolve'] = () => {}
  const promise = new Promise<PngExportResult>(settle => {
    resolve = settle
  })
  return { options: {}, promise, resolve }
}

async function run(record: PendingExport) {
  pending = undefined
  running = record.promise
  const result = await exportEditorPng(record.options)
  running = undefined
  record.resolve(result)
}

async function exportEditorPng(options: MemoExportOptions): Promise<PngExportResult> {
  let fileName = ''
  const release = await acquireExportLock()
  try {
    fileName = normalizeExportFileName(options.fileName)
    return { ok: true, ...(await captureMemo(options, fileName)) }
  } catch (error) {
    return { ok: false, fileName, error }
  } finally {
    closeExportPage()
    release()
  }
}

async function captureMemo(options: MemoExportOptions, fileName: string) {
  const { paddingLeft, paddingRight, backgroundColor } = { ...DEFAULTS, ...options }
  const width = options.containerWidth ?? paperFormatWidth(options.paperFormat)
  const layout = { width, paddingLeft, paddingRight, gridHeight: 800 }
  const { root, failedImageCount: broken } = await openExportPage(options, layout)
  const dpr = window.devicePixelRatio || 1
  const scale = Math.min(3, Math.max(2, options.scale ?? dpr))
  const size = exportCaptureSize(root, scale * dpr)

  // `fast: false` leaves the page usable meanwhile.
  const capture = await snapdom(root, { backgroundColor, embedFonts: true, fast: false, reconcile: true })
  // Pictures of other sites that may be shown but not read.
  const unreadable = capture.warnings.filter(({ code }) => code === 'image-fallback').length
  const failedImageCount = broken + unreadable
  if (!Platform.isApp() && exceedsCanvasLimit(size)) {
    const archive = await sliceExportToZip(capture, exportCaptureSize(root, scale), scale, fileName)
    return { ...archive, failedImageCount }
  }

  // snapDOM's own `toBlob` ignores the limits of a canvas and takes most of a minute.
  const canvas = await capture.toCanvas({ scale: scale * canvasFit(size), dpr })
  const png = await canvasToPng(canvas)
  if (!png)
    throw new Error(`浏览器无法生成 ${canvas.width} × ${canvas.height}px 的 PNG，请缩小表格或改用 PDF 导出`)
  if (Platform.isApp()) return { fileName, failedImageCount, dataUrl: await toDataUrl(png) }
  saveFile(png, fileName)
  return { fileName, failedImageCount, canvas }
}

function toDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(blob)
  })
}
