import { afterEach, expect, test, vi } from 'vitest'
import { openMemo } from '../../testing/testMemo.ts'
import { copySelectionTo } from './copyAsJson.ts'

afterEach(() => document.body.replaceChildren())

test('a copy carries the blocks as JSON, HTML that fits back in, and text line by line', () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const memo = openMemo('<p data-id="a">one two</p><p data-id="b">three</p>')
  const copy = () => {
    const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), cancelable: true })
    memo.view.dom.dispatchEvent(event)
    return event
  }
  expect(copy().clipboardData!.types).toEqual([])

  memo.commands.setTextSelection({ from: 5, to: 13 })
  const { clipboardData, defaultPrevented } = copy()
  expect(defaultPrevented).toBe(true)
  expect(JSON.parse(clipboardData!.getData('text/json'))).toMatchObject({
    openStart: 1,
    content: [{ type: 'paragraph', content: [{ text: 'two' }] }, { content: [{ text: 'thr' }] }],
  })
  expect(clipboardData!.getData('text/plain')).toBe('two\nthr')

  memo.commands.setContent('<p>a</p><ul><li><p>b<br>c</p></li><li><p>d</p></li></ul>')
  memo.commands.selectAll()
  expect(copy().clipboardData!.getData('text/plain')).toBe('a\nb\nc\nd')

  // Spreadsheets and code editors read columns from tabs.
  memo.commands.setContent(
    '<table><tr><td>a<br>b</td><td><p>c</p><p>d</p></td><td>e</td></tr><tr><td colspan="2"></td><td>f</td></tr></table><p>g</p>',
  )
  memo.commands.selectAll()
  expect(copy().clipboardData!.getData('text/plain')).toBe('a b\tc d\te\n\t\tf\ng')

  memo.commands.setContent(
    '<p>a <span data-type="katex" text="10^6"></span></p><div data-type="katexBlock" text="x"></div>',
  )
  memo.commands.selectAll()
  expect(copy().clipboardData!.getData('text/plain')).toBe('a 10^6\nx')

  memo.commands.setContent('<p>one two</p><p>three</p>')
  memo.commands.setTextSelection(1)
  memo.view.pasteHTML(clipboardData!.getData('text/html'))
  expect(memo.getText({ blockSeparator: '|' })).toBe('two|throne two|three')
})

test('a copy has captions as text for other programs, and once for a memo', () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const memo = openMemo(
    '<img src="/canal.png" data-desc="Canal"><div data-type="video" data-desc="Tour"></div><p>end</p>',
  )
  const before = memo.getText({ blockSeparator: '|' })
  memo.commands.selectAll()
  const { clipboardData } = new ClipboardEvent('copy', { clipboardData: new DataTransfer() })
  copySelectionTo(clipboardData!, memo.view)
  const [html, text] = ['text/html', 'text/plain'].map(type => clipboardData!.getData(type))
  expect(new DOMParser().parseFromString(html, 'text/html').body.textContent).toMatch(/Canal.*Tour.*end/)
  expect(text).toMatch(/Canal\n.*\nTour\nend/)
  memo.view.pasteHTML(html)
  expect(memo.getText({ blockSeparator: '|' })).toBe(before)
  expect(memo.state.doc.firstChild!.attrs.desc).toBe('Canal')
})

test('a database without a table on the server is not copied, alone or with the text around it', () => {
  const memo = openMemo('<p>one</p>')
  memo.commands.insertContentAt(5, { type: 'gridTable', attrs: { localId: 'new' } })
  memo.commands.selectAll()
  const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), cancelable: true })
  memo.view.dom.dispatchEvent(event)
  expect(event.defaultPrevented).toBe(true)
  expect(event.clipboardData!.types).toEqual([])
})
