import { block, heading, type Sample } from '../../editing/content/sample.ts'

const topic = (id: string, written: string, ...children: object[]) => ({ id, topic: written, children })

const data = {
  nodeData: topic(
    'root',
    'Osaka office',
    topic('people', 'People', topic('desks', '24 desks'), topic('badges', 'Badges & keys')),
    topic('place', 'Fourth floor', topic('canal', '運河側の八席'), {
      ...topic('map', 'On the map'),
      hyperLink: 'https://example.com/osaka (4F)',
    }),
    topic('open', 'What is [open]'),
  ),
}

const places = [
  ['Osaka office', 70, 100],
  ['People', 210, 40],
  ['24 desks', 330, 25],
  ['Badges &amp; keys', 330, 55],
  ['Fourth floor', 210, 100],
  ['運河側の八席', 330, 85],
  ['On the map', 330, 115],
  ['What is [open]', 210, 160],
] as const

const lines = 'M70 100C130 100 130 40 190 40M210 40C270 40 270 25 330 25M210 40C270 40 270 55 330 55'
const more =
  'M70 100H210C270 100 270 85 330 85M210 100C270 100 270 115 330 115M70 100C130 100 130 160 190 160'
const texts = places.map(([written, x, y]) => {
  const box = `<rect x="${x - 56}" y="${y - 13}" width="112" height="26" rx="13" fill="#fff" stroke="#4c4f69"/>`
  return `${box}<text x="${x}" y="${y + 4}" text-anchor="middle">${written}</text>`
})

const preview = `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="270" viewBox="0 0 400 180" font-family="sans-serif" font-size="12"><path d="${lines}${more}" fill="none" stroke="#4c4f69"/>${texts.join('')}</svg>`

export const mindMaps: Sample = {
  content: [
    heading(2, 'Mind maps'),
    block('mindMap', [], {
      data,
      preview,
      nodeCount: 8,
      lastEditTime: 1_760_000_000_000,
      desc: 'What the move needs',
    }),
  ],
  nodes: { mindMap: { markdown: '- Osaka office\n  - People\n    - 24 desks' } },
}
