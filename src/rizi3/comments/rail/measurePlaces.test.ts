import { type Node, Schema } from '@tiptap/pm/model'
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { type MeasuredPlaces, measurePlaces } from './measurePlaces.ts'

const schema = new Schema({
  nodes: { doc: { content: 'line*' }, line: { content: 'text*' }, text: {} },
})
const line = (letters: number) => schema.node('line', null, letters ? schema.text('x'.repeat(letters)) : [])
const docOf = (lines: readonly Node[]) => schema.node('doc', null, lines)

/** A layout in which a line is as high as it is long. */
const topOf = (doc: Node) => (from: number) => {
  let top = 0
  doc.nodesBetween(0, from, (node, position) => {
    if (node.type.name === 'line' && position + node.nodeSize <= from) top += node.content.size + 0.3
  })
  return top
}

const letters = fc.integer({ min: 0, max: 5 })

test('the places after any change are those that are measured one by one', () => {
  fc.assert(
    fc.property(
      fc.array(letters, { minLength: 1, size: 'medium' }),
      fc.array(fc.record({ at: fc.nat(), gone: fc.nat(3), added: fc.array(letters), moved: fc.nat() }), {
        minLength: 1,
      }),
      (first, changes) => {
        const old = first.map(line)
        let lines = old
        let before: MeasuredPlaces | null = null
        for (const { at, gone, added, moved } of changes) {
          const doc = docOf(lines)
          // A thread on each line that was there from the start, and one whose anchor moves.
          const positions: { id: string; from: number }[] = []
          doc.forEach((block, position) => {
            if (old.includes(block)) positions.push({ id: String(old.indexOf(block)), from: position + 1 })
          })
          positions.push({ id: 'moved', from: 1 + (moved % doc.content.size) })
          positions.sort((one, other) => one.from - other.from)
          before = measurePlaces(positions, { doc, width: 1 }, before, topOf(doc))
          for (const { id, from } of positions)
            expect(before.places.get(id)?.top).toBeCloseTo(topOf(doc)(from))
          lines = lines.toSpliced(at % (lines.length + 1), gone, ...added.map(line))
          if (!lines.length) lines = [line(1)]
        }
      },
    ),
    randomRuns(300),
  )
})

test('a new line among hundreds of comments costs a few measurements', () => {
  const lines = Array.from({ length: 200 }, () => line(3))
  const measure = (doc: Node, before: MeasuredPlaces | null, width = 1) => {
    let count = 0
    const positions = Array.from({ length: doc.childCount }, (_, at) => at)
      .filter(at => lines.includes(doc.child(at)))
      .map(at => ({ id: String(lines.indexOf(doc.child(at))), from: at * 5 + 1 }))
    const measured = measurePlaces(positions, { doc, width }, before, from => {
      count++
      return topOf(doc)(from)
    })
    return { measured, count }
  }
  const { measured } = measure(docOf(lines), null)
  const longer = docOf(lines.toSpliced(100, 0, line(3)))
  expect(measure(longer, measured).count).toBe(4)
  expect(measure(longer, measured, 2).count).toBe(200)
})
