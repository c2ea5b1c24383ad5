import Delta from 'quill-delta'
import { afterEach, expect, test, vi } from 'vitest'
import { AttributePool } from '../changeset/attributePool.ts'
import { applyTo, compose } from '../changeset/compose.ts'
import { follow } from '../changeset/follow.ts'
import { checked } from '../changeset/pack.ts'
import { moveToPool } from '../changeset/wire.ts'
import { changesetToDelta } from './changesetToDelta.ts'
import { deltaToChangeset } from './deltaToChangeset.ts'
import { memo1HtmlConverterDelta } from './oldMemo.ts'
import { buildVersionDiffDelta } from './versionDiff.ts'

afterEach(() => void vi.restoreAllMocks())

const picture = { customImage: { src: 'a.png', taskgroupid: 'g1' } }
const doc = () => new Delta().insert('a\nb').insert(picture).insert(picture).insert('c\n')

function convert(delta: Delta, old = doc(), pool = new AttributePool()) {
  const length = old.length()
  const { changeset } = deltaToChangeset(length, length + delta.changeLength(), delta, old, pool)
  return { changeset: checked(changeset), pool }
}

/** A whole document as the server keeps it. */
function stored(document: Delta) {
  const pool = new AttributePool()
  const { changeset } = convert(document, new Delta(), pool)
  return { atext: applyTo({ text: '', attribs: '' }, changeset, pool), apool: pool.toWire() }
}

test.each([
  [
    'typing in lines',
    new Delta().insert('ab\ncd', { bold: true }),
    'Z:7>5*0|1+3*0+2$ab\ncd',
    ['bold', 'true'],
  ],
  ['a whole line', new Delta().insert('ab\n'), 'Z:7>3|1+3$ab\n', undefined],
  ['a format over a newline', new Delta().retain(3, { color: null }), 'Z:7>0*0|1=2*0=1$', ['color', '']],
  ['deleting over a newline and a picture', new Delta().retain(1).delete(3), 'Z:7<3=1|1-3$', undefined],
  ['a picture', new Delta().retain(2).insert(picture, { bold: true }), 'Z:7>1|1=2*0*1+1$*', ['bold', 'true']],
  ['a search mark', new Delta().retain(1, { 'search-highlight': true }), 'Z:7>0$', undefined],
])('%s becomes a changeset', (_name, delta, changeset, entry) => {
  const converted = convert(delta)
  expect(converted.changeset).toBe(changeset)
  expect(converted.pool.numToAttrib[0]).toEqual(entry)
})

test('every format and embed comes back from a changeset as it was', () => {
  const delta = new Delta()
    .insert('title')
    .insert('\n', { header: 1, align: 'center' })
    .insert('link', { link: '123', color: '#ff0000', bold: true })
    .insert(picture, { italic: true })
    .insert(picture, { italic: true })
    .insert({ 'unsupported-blot': ['any', { json: null }] })
    .insert('\n', { 'table-cell-line': { row: 'r', cell: 'c', rowspan: 1, colspan: 1 } })
    .insert('\n', { list: 'checked', indent: 2 })
  const { changeset, pool } = convert(delta)
  expect(changesetToDelta(changeset, pool)).toEqual(delta)

  const change = new Delta().retain(3, { bold: null, color: '#00ff00' }).delete(2)
  expect(changesetToDelta(convert(change).changeset, convert(change).pool)).toEqual(change)
})

test('two people who make one line two different things leave it plain', () => {
  const old = new Delta().insert('\n')
  const [title, item] = [{ header: 1 }, { list: 'bullet' }].map(kind =>
    convert(new Delta().retain(1, kind), old),
  )
  const second = moveToPool(item.changeset, item.pool, title.pool)
  const merged = compose(title.changeset, follow(title.changeset, second, false, title.pool), title.pool)
  expect(applyTo({ text: '\n', attribs: '|1+1' }, merged, title.pool).attribs).toBe('|1+1')
})

test('what the page does not know keeps its place', () => {
  const log = vi.spyOn(console, 'log').mockReturnValue()
  const pool = new AttributePool()
  const formula = convert(new Delta().insert({ formula: 'x' }), doc(), pool)
  expect(changesetToDelta(formula.changeset, pool)).toEqual(
    new Delta().insert({ 'unsupported-blot': { formula: 'x' } }),
  )
  const broken = pool.write([['customImage', '{']])
  expect(changesetToDelta(`Z:1>2${broken}+1+1$*\r`, pool)).toEqual(
    new Delta().insert({ 'unsupported-blot': '{' }).insert(' '),
  )
  expect(changesetToDelta('Z:3>1=1?1+1$a', pool)).toEqual(new Delta().retain(1).insert('a'))
  expect(log).toHaveBeenCalledWith('error Invalid changeset: Unknown opcode: "?"')
})

test('a comparison strikes what was removed and colours what was added', () => {
  const { atext: oldAtext, apool: oldApool } = stored(
    new Delta().insert('one ').insert(picture).insert('two\n'),
  )
  const [old, comparison] = buildVersionDiffDelta({
    ...stored(new Delta().insert('one three\n')),
    oldAtext,
    oldApool,
  })
  expect(old.ops[1].insert).toEqual({ 'version-del-blot': { innerHTML: expect.stringContaining('[photo]') } })
  const shown = old.compose(comparison)
  const removed = shown.filter(op => op.attributes?.strike === true && op.attributes.color === '#8793AB')
  const added = shown.filter(op => op.attributes?.background === '#CCE2FF')
  expect(removed.map(op => op.insert)).toContainEqual(old.ops[1].insert)
  expect(added.map(op => op.insert).join('')).toBe('three')
})

test('a kept picture is no change, whatever changes around it', () => {
  const kept = { customImage: { taskgroupid: 'kept' } }
  const { atext: oldAtext, apool: oldApool } = stored(
    new Delta().insert('one\n').insert(kept).insert('\n').insert(picture).insert('\n'),
  )
  const newer = stored(new Delta().insert('two\n').insert(kept).insert('\n'))
  const [old, comparison] = buildVersionDiffDelta({ ...newer, oldAtext, oldApool })
  const shown = old.compose(comparison)
  expect(shown.filter(op => JSON.stringify(op.insert).includes('kept'))).toEqual([{ insert: kept }])
})

test('an older memo becomes one embed and a line break, with its addresses linked', () => {
  const log = vi.spyOn(console, 'log').mockReturnValue()
  expect(memo1HtmlConverterDelta('')).toEqual(
    new Delta().insert({ 'memo-blot': { innerHTML: '' } }).insert('\n'),
  )
  const appended = memo1HtmlConverterDelta('<p>http://a.test</p>', 5)
  expect(appended.ops[0]).toEqual({ retain: 5 })
  expect(appended.ops[1].insert).toEqual({ 'memo-blot': { innerHTML: expect.stringContaining('</a></p>') } })
  expect(log).toHaveBeenCalledOnce()
})
