import { expect, test } from 'vitest'
import type { Topic } from './mapData.ts'
import { mergeMaps } from './mergeMaps.ts'

/** A map from its outline: two spaces for each level, and a name after the id where it isn't the same. */
function map(outline: string) {
  const above: Topic[] = [{ children: [] }]
  for (const line of outline.split('/')) {
    const [id, topic = id] = line.trim().split('=')
    const level = line.search(/\S/)
    const each: Topic = { id, topic, children: [] }
    above[level].children!.push(each)
    above[level + 1] = each
  }
  return { nodeData: above[1] }
}

function outline({ topic = '', id, children = [] }: Topic, level = 0): string {
  const line = ' '.repeat(level) + (topic === id ? topic : `${id}=${topic}`)
  return [line, ...children.map(child => outline(child, level + 1))].join('/')
}

test.each([
  ['both add', 'r/ a', 'r/ a/ b', 'r/ a/ c', 'r/ a/ b/ c'],
  ['one adds where the other renames', 'r/ a', 'r/ a/  b', 'r/ a=A', 'r/ a=A/  b'],
  ['one moves what the other renames', 'r/ a/ b', 'r/ a/  b', 'r/ a/ b=B', 'r/ a/  b=B'],
  ['one deletes what the other left alone', 'r/ a/  b/ c', 'r/ c', 'r/ a/  b/ c=C', 'r/ c=C'],
  ['one deletes what the other extends', 'r/ a/  b/  c', 'r', 'r/ a/  b/   d/  c', 'r/ a/  b/   d'],
  ['one extends what the other deletes', 'r/ a/  b/  c', 'r/ a/  b/   d/  c', 'r', 'r/ a/  b/   d'],
  ['one deletes what the other renames', 'r/ a/ b', 'r/ b', 'r/ a=A/ b', 'r/ a=A/ b'],
  ['one reorders, the other adds', 'r/ a/ b/ c', 'r/ c/ a/ b', 'r/ a/ b/ d/ c', 'r/ c/ a/ b/ d'],
  ['the other reorders', 'r/ a/ b/ c', 'r/ a/ d/ b/ c', 'r/ c/ b/ a', 'r/ c/ b/ a/ d'],
  ['both reorder', 'r/ a/ b/ c', 'r/ b/ a/ c', 'r/ c/ a/ b', 'r/ b/ a/ c'],
  ['both move one into the other', 'r/ a/ b', 'r/ b/  a', 'r/ a/  b', 'r/ a/  b'],
  ['both rename one', 'r/ a=Old mill', 'r/ a=Old house', 'r/ a=New mill', 'r/ a=New house'],
  ['both rename the root', 'r=Map', 'r=Plan', 'r=Idea', 'r=Idea Plan'],
])('merging maps: %s', (_what, before, mine, theirs, merged) => {
  const result = mergeMaps(map(before), map(mine), map(theirs))
  expect(outline(result.nodeData!)).toBe(merged)
})

test('connections, summaries, styles and links of topics are merged, too, and topics need no ids', () => {
  const before = { nodeData: { children: [{ topic: 'a', style: { color: 'red' } }] }, arrows: [{ id: '1' }] }
  const mine = {
    nodeData: { children: [{ topic: 'a', style: { color: 'blue' } }, { topic: 'b' }] },
    arrows: [{ id: '1' }, { id: '2', from: 'a' }],
    summaries: [{ id: 's', label: 'both', parent: 'root' }],
  }
  const theirs = {
    nodeData: { children: [{ topic: 'a', hyperLink: 'https://a.b', style: { color: 'red', border: '1' } }] },
    arrows: [{ id: '3' }],
    direction: 2,
  }
  expect(mergeMaps(before, mine, theirs)).toEqual({
    nodeData: {
      children: [
        { topic: 'a', hyperLink: 'https://a.b', style: { color: 'blue', border: '1' } },
        { topic: 'b' },
      ],
    },
    arrows: [{ id: '2', from: 'a' }, { id: '3' }],
    summaries: mine.summaries,
    direction: 2,
  })
})
