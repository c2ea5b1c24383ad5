import { expect, test } from 'vitest'
import { parsePhotoExport, readPngDataUrlSize } from './photoExport.ts'

const wrap = (attributes: string) => `<div data-memo-export-format="photo"${attributes}><p>a</p></div>`
const snapshots = (value: unknown) => ` data-memo-grid-export="${encodeURIComponent(JSON.stringify(value))}"`

test('a wrapped memo gives its HTML and what its databases showed', () => {
  expect(parsePhotoExport(wrap(''))).toEqual({ html: '<p>a</p>' })
  expect(parsePhotoExport(wrap(snapshots([{ name: '"表"' }])))).toEqual({
    html: '<p>a</p>',
    snapshots: [{ name: '"表"' }],
  })
  expect(parsePhotoExport(wrap(' class="a"'))).toBeNull()
  expect(parsePhotoExport(`${wrap('')} `)).toBeNull()
  expect(() => parsePhotoExport(wrap(snapshots({})))).toThrow('Database 导出内容不一致')
})

test.each([
  ['iVBORw0KGgoAAAANSUhEUgAAAQAAAAAgCAYAAAA=', { width: 256, height: 32 }],
  ['iVBORw0KGgoAAAANSUhEUgAAAAAAAAAgCAYAAAA=', null],
  ['R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', null],
  ['iVBORw0K', null],
  ['%%%', null],
])('the size of a PNG that begins with %s', (data, size) => {
  expect(readPngDataUrlSize(`data:image/png;base64,${data}`)).toEqual(size)
})
