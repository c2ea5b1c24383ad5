import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { followCorrectedAddresses } from './followCorrectedAddresses.ts'

followCorrectedAddresses()

const deleting = (letters: number) => '{Backspace}'.repeat(letters)

test.each([
  ['www.ex|mple.com', 'http://www.exmple.com', 'a', 'http://www.example.com'],
  ['www.exmple.com|', 'http://www.exmple.com', `${deleting(3)}org`, 'http://www.exmple.org'],
  ['exmple.com|', 'https://exmple.com/', `${deleting(3)}org`, 'https://exmple.org'],
  ['http://|a.test', 'http://a.test', deleting(7), 'http://a.test'],
  ['mei@ex|mple.com', 'mailto:mei@exmple.com', 'a', 'mailto:mei@example.com'],
  ['a.test/M|ller_(b)', 'http://a.test/Mller_(b)', 'ü', 'http://a.test/Müller_(b)'],
  ['a.test/b|this', 'http://a.test/bthis', ' ', 'http://a.test/b'],
  ['a.|test', 'http://a.test', `${deleting(1)} `, 'http://a.test'],
  ['a.test|', 'http://b.test', 'x', 'http://b.test'],
])('the link %s to %s, once "%s" is typed there, leads to %s', async (marked, address, keys, corrected) => {
  const text = marked.replace('|', '')
  document.body.innerHTML = `<p contenteditable="true">See <a href="${address}">${text}</a>, Mei</p>`
  const root = document.body.firstElementChild as HTMLElement
  const link = root.querySelector('a')!
  root.focus()
  getSelection()!.setPosition(link.firstChild, marked.indexOf('|'))
  await userEvent.keyboard(keys)
  expect(link.getAttribute('href')).toBe(corrected)
  while (link.textContent !== text) document.execCommand('undo')
  expect(link.getAttribute('href')).toBe(address.replace(/\/$/, ''))
})

test('a link leads to its address also after that was corrected from the bold word before it', async () => {
  document.body.innerHTML =
    '<p contenteditable="true"><b>See</b><a href="http://www.a.test">www.a.test</a></p>'
  document.querySelector('p')!.focus()
  getSelection()!.setPosition(document.querySelector('b')!.firstChild, 3)
  await userEvent.keyboard('{Delete}'.repeat(4))
  expect(document.querySelector('a')!.getAttribute('href')).toBe('http://a.test')
})

test('a link that Enter parts and Backspace joins again leads where it did', async () => {
  document.body.innerHTML = '<div contenteditable="true">See <a href="http://www.a.test">www.a.test</a></div>'
  const root = document.body.firstElementChild as HTMLElement
  root.focus()
  getSelection()!.setPosition(root.querySelector('a')!.firstChild, 5)
  for (const key of ['{Enter}', '{Backspace}']) await userEvent.keyboard(key)
  expect(Array.from(root.querySelectorAll('a'), link => link.getAttribute('href'))).toEqual([
    'http://www.a.test',
    'http://www.a.test',
  ])
})

test('a link leads to the address that the page pastes over its own', () => {
  document.body.innerHTML = '<p contenteditable="true">See <a href="http://www.a.test">www.a.test</a></p>'
  const root = document.querySelector('p')!
  const link = document.querySelector('a')!
  root.addEventListener('paste', () => document.execCommand('insertText', false, 'www.b.test/c'))
  getSelection()!.setBaseAndExtent(link.firstChild!, 0, link.firstChild!, 10)
  root.dispatchEvent(new ClipboardEvent('paste', { bubbles: true }))
  expect(link.outerHTML).toBe('<a href="http://www.b.test/c">www.b.test/c</a>')
})

test('HTML that Safari pastes over a link is left to it', () => {
  document.body.innerHTML = '<p contenteditable="true">See <a href="http://www.a.test">www.a.test</a></p>'
  const text = document.querySelector('a')!.firstChild!
  getSelection()!.selectAllChildren(text.parentElement!)
  const place = { startContainer: text, startOffset: 0, endContainer: text, endOffset: 10 }
  const pasted = { inputType: 'insertText', data: null, targetRanges: [new StaticRange(place)] }
  const event = new InputEvent('beforeinput', { ...pasted, bubbles: true, cancelable: true })
  expect(text.parentElement!.dispatchEvent(event)).toBe(true)
})

test('a corrected link leads to its address again once the next line is joined to it and parted from it', async () => {
  document.body.innerHTML =
    '<div contenteditable="true"><div><a href="http://www.a.test">www.a.test</a></div><div>next</div></div>'
  const link = document.querySelector('a')!
  document.querySelector('div')!.focus()
  getSelection()!.setPosition(link.firstChild, 5)
  await userEvent.keyboard('b{ArrowDown}{Home}{Backspace}{Enter}')
  expect(link.getAttribute('href')).toBe('http://www.ab.test')
})

test('a link leads where it did once its end is back that was deleted together with the next line', async () => {
  document.body.innerHTML =
    '<div contenteditable="true"><div><a href="http://www.a.test/b">www.a.test/b</a></div><div>next</div></div>'
  const link = document.querySelector('a')!
  document.querySelector('div')!.focus()
  getSelection()!.setBaseAndExtent(
    link.firstChild!,
    5,
    document.querySelector('div div + div')!.firstChild!,
    2,
  )
  await userEvent.keyboard('{Backspace}')
  await expect.poll(() => link.getAttribute('href')).not.toBe('http://www.a.test/b')
  document.execCommand('undo')
  await expect.poll(() => document.querySelector('a')!.getAttribute('href')).toBe('http://www.a.test/b')
})

test.each([
  ['a link', [0, 10], 'hello', 'See hello, Mei'],
  ['a part of a link', [4, 5], 'b', 'See <a href="http://www.b.test">www.b.test</a>, Mei'],
])('what is typed over %s leads not to the old address', async (_what, [start, end], keys, expected) => {
  document.body.innerHTML =
    '<p contenteditable="true">See <a href="http://www.a.test">www.a.test</a>, Mei</p>'
  const root = document.body.firstElementChild as HTMLElement
  const text = root.querySelector('a')!.firstChild!
  root.focus()
  getSelection()!.setBaseAndExtent(text, start, text, end)
  const before = root.innerHTML
  await userEvent.keyboard(keys)
  expect(root.innerHTML).toBe(expected)
  document.execCommand('undo')
  expect(root.innerHTML).toBe(before)
})

test('what is typed over a link that is alone in its list item stays there', async () => {
  document.body.innerHTML =
    '<div contenteditable="true"><ul><li><a href="http://www.a.test">www.a.test</a></li><li>next</li></ul></div>'
  const text = document.querySelector('a')!.firstChild!
  document.querySelector('div')!.focus()
  getSelection()!.setBaseAndExtent(text, 0, text, 10)
  await userEvent.keyboard('new')
  expect(document.querySelector('ul')!.innerHTML).toBe('<li>new</li><li>next</li>')
})
