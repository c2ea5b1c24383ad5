import { expect, test } from 'vitest'
import { computeOutlineLayout } from './outlineLayout.ts'
import { buildOutlineTree, findOutlineAncestors, flattenOutlineTree } from './outlineTree.ts'

const tree = buildOutlineTree(
  ['a1', 'b3', 'c2', 'd1'].map(id => ({ id, level: Number(id[1]), text: id, top: 0 })),
)

test('each heading stands below the nearest larger one above it, and a collapsed one hides what is below', () => {
  const rows = (expanded: string[]) =>
    flattenOutlineTree(tree, new Set(expanded)).map(({ node, depth }) => `${node.heading.id}:${depth}`)
  expect(rows(['a1'])).toEqual(['a1:0', 'b3:1', 'c2:1', 'd1:0'])
  expect(rows([])).toEqual(['a1:0', 'd1:0'])
  expect(findOutlineAncestors(tree, 'c2')).toEqual(['a1'])
  expect(findOutlineAncestors(tree, 'a1')).toEqual([])
  expect(findOutlineAncestors(tree, 'x')).toBeNull()
})

test('the outline comes back wider only with room to spare, and shrinks at once', () => {
  const modeAt = (width: number, previousMode?: 'full' | 'ellipsis') =>
    computeOutlineLayout(width, true, true, { previousMode }).mode
  const least = Array.from({ length: 2000 }, (_, width) => width).find(width => modeAt(width) === 'full')!
  expect(modeAt(least, 'ellipsis')).toBe('ellipsis')
  expect(modeAt(least + 100, 'ellipsis')).toBe('full')
  expect(modeAt(least - 1, 'full')).toBe('ellipsis')
})

test('the margins grow with the page, and one beside a panel of the host stays narrow', () => {
  const paddings = (width: number, rightDocked = false) => {
    const { paddingLeft, paddingRight } = computeOutlineLayout(width, false, false, { rightDocked })
    return [paddingLeft, paddingRight]
  }
  const [narrow] = paddings(0)
  const [wide] = paddings(3000)
  expect(narrow).toBeLessThan(wide)
  expect(paddings(Number.NaN)).toEqual([narrow, narrow])
  expect(paddings(0, true)[1]).toBe(paddings(3000, true)[1])
})
