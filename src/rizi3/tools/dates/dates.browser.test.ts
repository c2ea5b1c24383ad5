import { createElement, Suspense } from 'react'
import { afterEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { formatDateLabel, timestampOfDay } from '../../editing/content/formatDateLabel.ts'
import { takeCaret, withCaret } from '../../testing/testCaret.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { DatePicker } from './DatePicker.tsx'

afterEach(() => document.body.replaceChildren())

/** Of a past year: the present one isn't written. */
const day = String(Date.UTC(2021, 0, 15, 10))
const chip = (id: string, timestamp = day) =>
  `<span data-type="date" data-date-id="${id}" data-timestamp="${timestamp}"></span>`
const datesIn = (memo: ReturnType<typeof openMemo>) => {
  const dates: Record<string, string>[] = []
  memo.state.doc.descendants(({ type, attrs }) => {
    if (type.name === 'date') dates.push(attrs)
  })
  return dates
}

test.each([
  [
    'in place of what is selected',
    '<p>a <b>|b|</b> c</p>',
    true,
    /^<p>a <span .*>Fri, Jan 15, 2021<\/span>\u00a0\| c<\/p>$/,
  ],
  ['but not in code', '<pre><code>a|b</code></pre>', false, />a\|b<\/code><\/pre>/],
])('a date is inserted %s', (_where, before, isDone, after) => {
  const memo = takeCaret(openMemo(before))
  expect(memo.commands.insertDate({ timestamp: day })).toBe(isDone)
  expect(withCaret(memo).replaceAll('&nbsp;', '\u00a0')).toMatch(after)
})

test('a date or mention gets a line below the card that is selected', () => {
  const memo = openMemo('<p>a</p><div data-type="katexBlock" text="x"></div><p>b</p>')
  const before = memo.state.doc
  for (const insert of [
    () => memo.commands.insertDate({ timestamp: day }),
    () => memo.commands.insertMention({ id: 'anna', label: 'Anna' }),
  ]) {
    memo.commands.setNodeSelection(3)
    insert()
    memo.commands.insertContent('c')
    const { children } = memo.state.doc
    expect(children.map(({ type }) => type.name)).toEqual([
      'paragraph',
      'katexBlock',
      'paragraph',
      'paragraph',
    ])
    expect(children[2].textContent).toBe('\u00a0c')
    memo.commands.setContent(before.toJSON())
  }
})

test('a date leaves the text of selected cells', () => {
  const memo = openMemo('<table><tr><td><p>a</p></td><td><p>b</p></td></tr></table>')
  memo.commands.setCellSelection({ anchorCell: 2, headCell: 7 })
  memo.commands.insertDate({ timestamp: day })
  expect(memo.state.doc.textContent).toBe('ab\u00a0')
})

test('a copied date gets an id of its own, and a moved one keeps it', () => {
  const memo = openMemo(`<p>${chip('first')}</p><p></p>`)
  const slice = memo.state.doc.slice(1, 2)
  memo.view.dispatch(memo.state.tr.insert(4, slice.content))
  const [original, copy] = datesIn(memo)
  expect(original.id).toBe('first')
  expect(copy.id).not.toBe('first')
  memo.commands.updateDateById({ id: copy.id, timestamp: '0' })
  expect(datesIn(memo).map(({ timestamp }) => timestamp)).toEqual([day, '0'])

  memo.view.dispatch(memo.state.tr.delete(1, 2).insert(2, slice.content))
  expect(datesIn(memo).map(({ id }) => id)).toEqual(['first', copy.id])
})

test('a day is stored so that it is the same day everywhere, and what is no date has no label', () => {
  expect(timestampOfDay(new Date(2021, 0, 15, 23, 59))).toBe(day)
  expect(['', ' ', 'soon', '9e99'].map(formatDateLabel)).toEqual(['', '', '', ''])
})

test('the first click on a date opens the calendar, the second closes it', async () => {
  const memo = openMemo(`<p>${chip('first')}</p>`)
  await render(createElement(Suspense, null, createElement(DatePicker)))
  const date = page.elementLocator(memo.view.dom.querySelector('.date-chip')!)
  const calendar = page.getByRole('dialog', { name: 'Date' })
  await date.click()
  await expect.element(calendar).toBeVisible()
  await date.click()
  await expect.element(calendar).not.toBeInTheDocument()
})
