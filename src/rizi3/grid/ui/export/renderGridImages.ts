import { drawForPaper } from '../../../ui/theme.ts'
import { attachments, type GridField, type GridRecord, specOf } from '../../core/index.ts'
import { getAttachmentServices } from '../attachments/attachmentField.ts'
import { loadAttachmentImage } from '../attachments/previewUrl.ts'
import { buildColumns } from '../canvas/columns.ts'
import { createPictureWidget, PICTURE_RATIO, type Widget } from '../canvas/createWidget.ts'
import { holdImage } from '../cells/imageCache.ts'
import { getPerson, loadPersons, toTextList } from '../cells/persons.ts'
import { SIZE } from '../tokens.ts'
import type { GridExportSnapshot } from './captureGridSnapshot.ts'
import { EXPORT_BITMAP_MAX_PIXELS, EXPORT_BITMAP_MAX_SIDE, splitExportColumns } from './exportColumns.ts'

/** A PNG picture of a part of a table. */
export interface GridExportTile {
  dataUrl: string
  /** In CSS pixels. */
  width: number
  height: number
  /** Of its group. */
  label: string
  /** Which of the `columns` parts of the table's width it shows, from 1. */
  column: number
  columns: number
  /** It shows the first rows of its group. */
  firstRow: boolean
}

interface GridExportOptions {
  /** In CSS pixels. */
  availableWidth: number
  availableHeight?: number
  signal?: AbortSignal
}

const MOST_TIME = 45_000
const MOST_WAITING = 10_000
const MOST_TILES = 512
const MOST_TEXT = 64 * 1024 * 1024
const MOST_FILE_IMAGES = 100
const LOADED_AT_ONCE = 8

const CANCELLED = 'Database 导出已取消或超时'
const TOO_LARGE = 'Database 导出内容过大'

/** Throws once the export is cancelled or has taken too long. */
type Check = () => void

/** Draws a table as pictures for a white page: by group, then by columns, then by rows. */
export async function renderGridExportImages(
  snapshot: GridExportSnapshot,
  { availableWidth, availableHeight = 800, signal }: GridExportOptions,
): Promise<GridExportTile[]> {
  const { fields, widths, groups } = snapshot
  if (widths.length !== fields.length || !groups.length) throw new Error('Database 导出内容不一致')
  const segments = splitExportColumns(widths, availableWidth)
  const start = performance.now()
  const check = () => {
    if (signal?.aborted || performance.now() - start > MOST_TIME) throw new Error(CANCELLED)
  }
  const host = document.createElement('div')
  Object.assign(host.style, { position: 'fixed', left: '-100000px', top: '0', pointerEvents: 'none' })
  document.body.append(host)
  const tiles: GridExportTile[] = []
  let textLength = 0
  try {
    check()
    await withinTime(loadFieldResources(fields), signal)
    for (const { label, rows } of groups) {
      for (const [place, segment] of segments.entries()) {
        check()
        const width = segment.widths.reduce((sum, each) => sum + each, 0)
        const count = rowsPerTile(width, availableHeight)
        const shown = fields.slice(segment.first, segment.first + segment.widths.length)
        for (let first = 0; first === 0 || first < rows.length; first += count) {
          check()
          if (tiles.length === MOST_TILES) throw new Error(TOO_LARGE)
          const records = rows.slice(first, first + count)
          const height = SIZE.headerHeight + records.length * SIZE.rowHeight
          Object.assign(host.style, { width: `${width}px`, height: `${height}px` })
          const release = await loadImages(shown, records, snapshot.tableId, check)
          try {
            const picture = { fields: shown, widths: segment.widths, records, width, height }
            const dataUrl = await drawTile(host, picture, check)
            textLength += dataUrl.length
            if (textLength > MOST_TEXT) throw new Error(TOO_LARGE)
            const columns = segments.length
            tiles.push({ dataUrl, width, height, label, column: place + 1, columns, firstRow: first === 0 })
          } finally {
            release()
          }
        }
      }
    }
    return tiles
  } finally {
    host.remove()
  }
}

function rowsPerTile(width: number, availableHeight: number): number {
  const mostPixels = Math.floor(EXPORT_BITMAP_MAX_PIXELS / Math.ceil(width * PICTURE_RATIO)) / PICTURE_RATIO
  const limit = Math.min(availableHeight, EXPORT_BITMAP_MAX_SIDE / PICTURE_RATIO, mostPixels)
  const count = Math.floor((limit - SIZE.headerHeight) / SIZE.rowHeight)
  if (!(count >= 1)) throw new Error('Database 导出尺寸超出图片限制')
  return count
}

async function loadFieldResources(fields: readonly GridField[]): Promise<void> {
  const isShown = fields.some(field => specOf(field.uidt).display === 'person')
  // Without the list, people are drawn as on the page then: as unknown.
  if (isShown) await loadPersons().catch(() => {})
  await document.fonts.ready
}

function withinTime(work: Promise<void>, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => end(new Error('Database 字段资源加载超时')), MOST_WAITING)
    const cancel = () => end(new Error(CANCELLED))
    const end = (error?: Error) => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', cancel)
      if (error) reject(error)
      else resolve()
    }
    signal?.addEventListener('abort', cancel)
    work.then(() => end(), end)
  })
}

/** Loads the pictures that the cells draw, and keeps them until the returned function is called. */
async function loadImages(
  fields: readonly GridField[],
  records: readonly GridRecord[],
  tableId: string,
  check: Check,
): Promise<() => void> {
  const services = getAttachmentServices()
  const loads: (() => Promise<() => void>)[] = []
  const faces = new Set<string>()
  for (const { fieldId, uidt } of fields) {
    const isPerson = specOf(uidt).display === 'person'
    for (const { rowId, [fieldId]: value } of records) {
      if (isPerson) for (const id of toTextList(value)) faces.add(getPerson(id)?.avatarUrl ?? '')
      if (uidt !== 'ATTACHMENT') continue
      for (const file of attachments(value)) {
        const isPicture = file.type === 'Image' || (file.type === 'Video' && file.thumbnailUrl)
        if (isPicture) loads.push(() => loadAttachmentImage(file, { tableId, rowId, fieldId }, services))
      }
    }
  }
  if (loads.length > MOST_FILE_IMAGES) {
    throw new Error('Database 附件图片过多，请缩小视图范围后重试')
  }
  faces.delete('')
  // A face that doesn't load is drawn as a letter.
  for (const url of faces) loads.push(() => holdImage(url).catch(() => () => {}))

  const releases: (() => void)[] = []
  let isEnded = false
  const release = () => {
    isEnded = true
    for (const each of releases.splice(0)) each()
  }
  async function work() {
    for (let load = loads.shift(); load && !isEnded; load = loads.shift()) {
      check()
      const loaded = await load()
      if (isEnded) loaded()
      else releases.push(loaded)
    }
  }
  try {
    await Promise.all(Array.from({ length: LOADED_AT_ONCE }, work))
    return release
  } catch (error) {
    release()
    throw error
  }
}

interface Picture {
  fields: readonly GridField[]
  widths: readonly number[]
  records: readonly GridRecord[]
  width: number
  height: number
}

async function drawTile(
  host: HTMLElement,
  { fields, widths, ...picture }: Picture,
  check: Check,
): Promise<string> {
  check()
  const widget = drawForPaper(() => {
    const columns = buildColumns(fields, { isEditable: false, hideAddColumn: true })
    const sized = columns.map((column, place) => ({ ...column, width: widths[place], minWidth: 0 }))
    return createPictureWidget(host, { ...picture, columns: sized })
  })
  try {
    await nextTurn()
    await waitForCellImages(widget, check)
    check()
    widget.render()
    const dataUrl = widget.exportImg()
    if (!dataUrl.startsWith('data:image/png;base64,') || dataUrl.length < 100) {
      throw new Error('Database 图片生成失败')
    }
    return dataUrl
  } finally {
    widget.release()
  }
}

/** Timers of a page in the background wait for a second, messages don't. */
function nextTurn(): Promise<void> {
  return new Promise(resolve => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}

interface SceneNode {
  forEachChildren?(visit: (child: SceneNode) => void): void
  shadowRoot?: SceneNode
  resources?: Map<unknown, { state: string }>
}

/** Waits until the widget has loaded the icons that it draws. */
async function waitForCellImages(widget: Widget, check: Check): Promise<void> {
  const start = performance.now()
  for (;;) {
    check()
    if (!isLoading(widget.scenegraph.stage as unknown as SceneNode)) return
    if (performance.now() - start > MOST_WAITING) throw new Error('Database 字段图片加载超时')
    await new Promise(resolve => setTimeout(resolve, 16))
  }
}

function isLoading(node: SceneNode): boolean {
  const states = [...(node.resources?.values() ?? [])].map(resource => resource.state)
  if (states.includes('fail')) throw new Error('Database 字段图片无法加载')
  let isPending = states.some(state => state === 'loading' || state === 'init')
  const visit = (child: SceneNode) => {
    if (isLoading(child)) isPending = true
  }
  node.forEachChildren?.(visit)
  if (node.shadowRoot) visit(node.shadowRoot)
  return isPending
}
