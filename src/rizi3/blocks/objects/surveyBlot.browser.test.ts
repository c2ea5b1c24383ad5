import { afterEach, expect, test } from 'vitest'
import { openMemo } from '../../testing/testMemo.ts'

afterEach(() => document.body.replaceChildren())

test('a survey of an older app keeps its values when it is pasted, and ends at midnight', () => {
  const memo = openMemo()
  const midnight = new Date(2090, 0, 2).getTime()
  memo.view.pasteHTML(
    `<surveyblot title="Lunch" surveyId="7" h5Link="https://example.com/7" creatorName="Mei" deadlineTime="${midnight}"></surveyblot>`,
  )
  expect(memo.state.doc.firstChild!.attrs).toMatchObject({
    title: 'Lunch',
    surveyId: '7',
    h5Link: 'https://example.com/7',
    creatorName: 'Mei',
  })
  expect(memo.view.dom.textContent).toContain('Ends Jan 2, 00:00')
})
