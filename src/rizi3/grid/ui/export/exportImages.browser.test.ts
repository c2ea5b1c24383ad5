import { afterEach, expect, test } from 'vitest'
import type { GridField } from '../../core/index.ts'
import { buildColumns } from '../canvas/columns.ts'
import { createWidget } from '../canvas/createWidget.ts'
import { SIZE } from '../tokens.ts'
import type { GridExportSnapshot } from './captureGridSnapshot.ts'
import { splitExportColumns } from './exportColumns.ts'
import { renderGridExportImages } from './renderGridImages.ts'
import { planSnapshotFit, snapshotGridImage } from './snapshotGridImage.ts'

const field = (fieldId: string, uidt = 'SINGLE_LINE_TEXT') =>
  ({ fieldId, uidt, name: fieldId, tableId: 't' }) as GridField

function snapshot(rowCount: number, extra: Partial<GridExportSnapshot> = {}): GridExportSnapshot {
  const rows = Array.from({ length: rowCount }, (_, row) => ({ rowId: `r${row}`, rev: 1, a: `row ${row}` }))
  const fields = [field('a'), field('b', 'CHECKBOX'), field('c', 'DATE')]
  return {
    tableId: 't',
    name: 'Plan',
    fields,
    widths: [200, 150, 180],
    groups: [{ label: '', rows }],
    ...extra,
  }
}

/** The darkest and the lightest grey of a picture on white, and its size. */
async function look(dataUrl: string) {
  const image = new Image()
  image.src = dataUrl
  await image.decode()
  const { naturalWidth: width, naturalHeight: height } = image
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')!
  context.fillStyle = '#fff'
  context.fillRect(0, 0, width, height)
  context.drawImage(image, 0, 0)
  const greens = context.getImageData(0, 0, width, height).data.filter((_, place) => place % 4 === 1)
  return { width, height, darkest: greens.reduce((a, b) => Math.min(a, b)) }
}

afterEach(() => document.documentElement.classList.remove('dark'))

test.each([
  [
    'side by side',
    [100, 100, 100],
    250,
    [
      [0, [100, 100]],
      [2, [100]],
    ],
  ],
  [
    'cut to the page where one is wider',
    [100, 900, 50],
    300,
    [
      [0, [100]],
      [1, [300]],
      [2, [50]],
    ],
  ],
])('puts columns %s', (_name, widths, available, expected) => {
  expect(splitExportColumns(widths, available).map(each => [each.first, each.widths])).toEqual(expected)
})

test('draws a table in parts that fit, in ink for white paper also on a dark page', async () => {
  document.documentElement.classList.add('dark')
  const height = SIZE.headerHeight + 4 * SIZE.rowHeight
  const groups = [...snapshot(6).groups, { label: 'Done', rows: [] }]
  const tiles = await renderGridExportImages(snapshot(0, { groups }), {
    availableWidth: 360,
    availableHeight: height + 5,
  })
  expect(tiles.map(({ dataUrl, ...tile }) => Object.values(tile))).toEqual([
    [350, height, '', 1, 2, true],
    [350, height - 2 * SIZE.rowHeight, '', 1, 2, false],
    [180, height, '', 2, 2, true],
    [180, height - 2 * SIZE.rowHeight, '', 2, 2, false],
    [350, SIZE.headerHeight, 'Done', 1, 2, true],
    [180, SIZE.headerHeight, 'Done', 2, 2, true],
  ])
  const picture = await look(tiles[0].dataUrl)
  expect(picture).toMatchObject({ width: 700, height: 2 * height })
  expect(picture.darkest).toBeLessThan(80)
})

test('fails whole and leaves nothing behind', async () => {
  const before = document.body.childElementCount
  const cancel = new AbortController()
  const canvases = new MutationObserver(() => document.querySelector('canvas') && cancel.abort())
  canvases.observe(document.body, { childList: true, subtree: true })
  const drawing = renderGridExportImages(snapshot(2000), { availableWidth: 400, signal: cancel.signal })
  await expect(drawing).rejects.toThrow('Database 导出已取消或超时')
  canvases.disconnect()
  const broken = {
    fileId: 'f',
    fileName: 'a.png',
    fileSize: 1,
    type: 'Image',
    url: 'https://none.invalid/a.png',
  }
  const files = snapshot(1, {
    fields: [field('a', 'ATTACHMENT')],
    widths: [100],
    groups: [{ label: '', rows: [{ rowId: 'r', rev: 1, a: [broken] }] }],
  })
  await expect(renderGridExportImages(files, { availableWidth: 400 })).rejects.toThrow(
    'Database 附件图片无法加载',
  )
  expect(document.body.childElementCount).toBe(before)
})

test('a table on screen is drawn whole, and stays as it was', async () => {
  const container = document.body.appendChild(document.createElement('div'))
  container.style.cssText = 'width: 300px; height: 200px'
  const fields = [field('a'), field('b'), field('c')]
  const widget = createWidget(container, {
    columns: buildColumns(fields, { isEditable: false, hideAddColumn: true }),
    fieldCount: () => fields.length,
    isStatic: false,
    mayResizeRow: () => false,
    rowHeights: () => [],
  })
  widget.setRecords(Array.from({ length: 50 }, (_, row) => ({ rowId: `r${row}`, a: `row ${row}` })))
  widget.scrollTop = 400
  const full = { width: widget.getAllColsWidth(), height: widget.getAllRowsHeight() }
  const picture = await look(snapshotGridImage(widget)!)
  expect(picture).toMatchObject({ width: 2 * full.width, height: 2 * full.height })
  expect(widget.scrollTop).toBe(400)
  expect([container.clientWidth, container.clientHeight]).toEqual([300, 200])
  widget.release()
  expect(snapshotGridImage(null)).toBeNull()

  const planFor = (width: number, height: number) =>
    planSnapshotFit({
      full: { width, height },
      shown: { width: 300, height: 200 },
      columnWidths: Array(width / 100).fill(100),
      ratio: 2,
    })
  expect(planFor(1000, 6000)).toEqual({ width: 1000, height: 6000, ratio: 1 })
  expect(planFor(9000, 9000)).toEqual({ width: 8100, height: 2071, ratio: 1 })
})
