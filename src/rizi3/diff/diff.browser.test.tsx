import '../app/features.ts'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { samples } from '../../../devhost/content/samples.ts'
import { block, type ContentNode, paragraph } from '../editing/content/sample.ts'
import documentStyles from '../editing/document.css?inline'
import { DisplayExtensionKit } from '../kits/displayKit.ts'
import { addStyles } from '../ui/styleRoot.ts'
import { SemanticDiffViewer } from './SemanticDiffViewer.tsx'

addStyles(documentStyles, 'document')
const extensions = DisplayExtensionKit({ selectable: false })
const MARKS = '.pm-diff-insert, .pm-diff-deleted-widget, .pm-diff-modify'

async function compare(older: readonly ContentNode[], newer: readonly ContentNode[]) {
  const [oldDoc, newDoc] = [older, newer].map(content => structuredClone({ type: 'doc', content }) as object)
  const { container } = await render(<SemanticDiffViewer {...{ oldDoc, newDoc, extensions }} />)
  await vi.waitUntil(() => container.querySelector('.pm-diff-content .ProseMirror'))
  return { container, marks: [...container.querySelectorAll<HTMLElement>(MARKS)] }
}

test('two equal versions of everything that a memo can hold show no mark', async () => {
  const content = samples.flatMap(sample => sample.content)
  const { container, marks } = await compare(content, content)
  expect(marks).toEqual([])
  expect(container.querySelector('.pm-diff-mode')!.childElementCount).toBeGreaterThan(samples.length)
})

const image = (width: number) => block('image', [], { src: 'data:,', width })
const date = (timestamp: string) => paragraph('On ', block('date', [], { id: 'd', timestamp }))
const table = (...rows: string[]) =>
  block(
    'table',
    rows.map(row => block('tableRow', [block('tableCell', [paragraph(row)])])),
  )

test.each([
  ['resized', image(100), image(200), 'image'],
  ['in a cell', tableOf(image(100)), tableOf(image(200)), 'image'],
  ['a date', date('1700000000000'), date('1800000000000'), 'date'],
])('marks what has other attributes, also behind new text: %s', async (_name, older, newer, type) => {
  const { marks } = await compare([older], [paragraph('New'), newer])
  expect(marks.map(({ className, dataset }) => [className.includes('modify'), dataset.nodeType])).toEqual([
    [false, undefined],
    [true, type],
  ])
})

function tableOf(content: ContentNode) {
  return block('table', [block('tableRow', [block('tableCell', [content])])])
}

test('deleted content stands where it stood', async () => {
  const card = block('memoLinkBlot', [], { memoId: 'm', title: '' })
  const older = [paragraph('Old words here'), table('one', 'two', 'three'), card]
  const { container, marks } = await compare(older, [paragraph('New words here'), table('one', 'three')])
  expect(marks.map(mark => mark.textContent)).toEqual(['Old', 'New', 'two', 'm'])
  const [first, deleted] = [...container.querySelectorAll('tr')].map(row => row.getBoundingClientRect())
  expect([deleted.left, deleted.width]).toEqual([first.left, first.width])
  const [words] = marks
  expect(words.getBoundingClientRect().height).toBeLessThan(40)
})

test('deleted lines stand below each other in the one that took their place', async () => {
  const { marks } = await compare([paragraph('one'), paragraph('two')], [paragraph()])
  const [one, two] = [...marks[0].children].map(line => line.getBoundingClientRect())
  expect(two.top).toBeGreaterThanOrEqual(one.bottom)
})

test('shows the line that was deleted behind a table with a new row', async () => {
  const older = [table('one'), paragraph('old'), paragraph('end')]
  const { marks } = await compare(older, [table('one', 'two'), paragraph('end')])
  expect(marks.map(mark => mark.textContent)).toEqual(['two', 'old'])
})

test('the last column keeps its width where one before it was deleted', async () => {
  const cell = (text: string) => block('tableCell', [paragraph(text)])
  const row = (...words: string[]) => block('table', [block('tableRow', words.map(cell))])
  const { container } = await compare([row('one', 'two', 'three')], [row('one', 'three')])
  const widths = [...container.querySelectorAll('td')].map(({ clientWidth }) => clientWidth)
  expect(Math.min(...widths)).toBeGreaterThan(30)
})

test('shows a version without the blocks that only newer builds know', async () => {
  const hologram = block('hologram')
  const newer = [paragraph('Text', hologram), hologram, block('bulletList', [block('listItem', [hologram])])]
  const { container } = await compare([paragraph('Text')], newer)
  expect(container.textContent).toBe('Text')
})
