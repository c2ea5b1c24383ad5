import { afterEach, expect, test } from 'vitest'
import { flattenMessageLinkCards } from './flattenMessageLinkCards.ts'
import { bulletListMarkerText, materializeListMarkers, orderedListMarkerText } from './listMarkers.ts'
import { segmentWideTables } from './tableSegments.ts'

afterEach(() => document.body.replaceChildren())

function show(html: string): HTMLElement {
  const page = document.body.appendChild(document.createElement('div'))
  page.innerHTML = html
  return page
}

const table = (widths: number[], rows: string) =>
  `<table style="table-layout:fixed;border-collapse:collapse;width:${widths.reduce((a, b) => a + b)}px"><colgroup>${widths.map(width => `<col style="width:${width}px">`).join('')}</colgroup><tbody>${rows}</tbody></table>`

/** Each part's cells by row, with the columns that they span. */
const partsOf = (page: Element) =>
  [...page.querySelectorAll('table')].map(each =>
    [...each.rows].map(row => [...row.cells].map(cell => `${cell.textContent}${cell.colSpan}`).join(' ')),
  )

test.each([
  [
    'each column that is too wide for two',
    table([400, 400, 400], '<tr><td>a</td><td>b</td><td>c</td></tr>'),
    [['a1'], ['b1'], ['c1']],
    ['1/3', '2/3', '3/3'],
  ],
  [
    'merged cells on both sides of the cut',
    table(
      [200, 200, 200, 200],
      '<tr><td rowspan="2">a</td><td colspan="3">b</td></tr><tr><td>c</td><td>d</td><td>e</td></tr>',
    ),
    [
      ['a1 b2', 'c1 d1'],
      ['b1', 'e1'],
    ],
    ['1/2', '2/2'],
  ],
  [
    'what is too wide for its place beside other text',
    `<div data-type="column" style="width:400px">${table([300, 300], '<tr><td>a</td><td>b</td></tr>')}</div>`,
    [['a1'], ['b1']],
    ['1/2', '2/2'],
  ],
  [
    'what is too wide for its quote',
    `<blockquote style="width:400px">${table([300, 300], '<tr><td>a</td><td>b</td></tr>')}</blockquote>`,
    [['a1'], ['b1']],
    ['1/2', '2/2'],
  ],
  ['nothing of a table that fits', table([300, 300], '<tr><td>a</td><td>b</td></tr>'), [['a1 b1']], []],
])('a wide table is cut: %s', (_name, html, parts, labels) => {
  const page = show(html)
  segmentWideTables(page, 700)
  expect(partsOf(page)).toEqual(parts)
  const shown = [...page.querySelectorAll('[data-export-table-segment]')].map(label => label.textContent)
  expect(shown).toEqual(labels.map(label => `Table 1 · ${label}`))
  for (const part of page.querySelectorAll('table')) expect(part.offsetWidth).toBeLessThanOrEqual(700)
})

test('lists get their markers as text, but not where they have their own', () => {
  const page = show(
    `<ol start="9"><li>a</li><li>b<ul><li>c</li></ul></li></ol><ul data-type="taskList"><li>d</li></ul>
    <div class="subpage-index"><ul><li>e</li></ul></div>`,
  )
  materializeListMarkers(page)
  materializeListMarkers(page)
  const markers = [...page.querySelectorAll('[data-export-marker]')].map(marker => marker.textContent)
  expect(markers).toEqual(['9.', '10.', '◦'])
  const styles = ['lower-alpha', 'upper-roman', 'decimal', 'none']
  expect(styles.map(style => orderedListMarkerText(28, style))).toEqual(['ab.', 'XXVIII.', '28.', ''])
  expect(bulletListMarkerText('square')).toBe('▪')
})

test('long numbers of a list stand beside its text', () => {
  const page = show('<ol start="9998"><li>a</li><li>b</li><li>c</li></ol>')
  materializeListMarkers(page)
  for (const item of page.querySelectorAll('li')) {
    const [marker, text] = [...item.childNodes].map(node => {
      const range = document.createRange()
      range.selectNodeContents(node)
      return range.getBoundingClientRect()
    })
    expect(marker.left).toBeGreaterThanOrEqual(page.getBoundingClientRect().left)
    expect(marker.right).toBeLessThan(text.left - 2)
  }
})

test('cards of messages become links, and only to the web', () => {
  const card = (href: string, more = '') =>
    `<div class="message-link-block"><div class="message-link-card" data-message-link-href="${href}"><button class="message-link-source" data-message-link-href="${href}">from</button>${more}<button class="message-link-details">more</button></div></div>`
  const page = show(
    card('https://chat.test/a') +
      card(
        'https://chat.test/b',
        '<button class="message-link-nested" data-message-link-href="https://chat.test/c">in</button>',
      ) +
      card('javascript:alert(1)'),
  )
  flattenMessageLinkCards(page)
  const links = [...page.querySelectorAll('a')].map(
    link => `${link.textContent} ${link.getAttribute('href')}`,
  )
  expect(links).toEqual([
    'frommore https://chat.test/a',
    'from https://chat.test/b',
    'in https://chat.test/c',
    'more https://chat.test/b',
  ])
  expect(page.querySelector('button, a a')).toBeNull()
})
