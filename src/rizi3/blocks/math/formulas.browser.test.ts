import type { Editor } from '@tiptap/core'
import { createElement, Suspense } from 'react'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { FormulaEditor } from './FormulaEditor.tsx'
import { editFormula, formulasIn } from './formulaEditing.ts'

afterEach(() => document.body.replaceChildren())

const written = (memo: ReturnType<typeof openMemo>) =>
  memo.state.doc.children.map(block =>
    block.type.name === 'katexBlock'
      ? `[${block.attrs.text}]`
      : block.children.map(child => child.text ?? `<${child.attrs.text}>`).join(''),
  )

test.each([
  ['see $x^2$ and', ['see <x^2> and']],
  ['a $ x$', ['a $ x$']],
  ['$x $', ['$x $']],
  ['\\$x$', ['\\$x$']],
  ['CO$_2$, 5$\\mu$m', ['CO<_2>, 5<\\mu>m']],
  ['Price ($), cost ($)', ['Price ($), cost ($)']],
  ['5$, 10$, US$5 or US$6', ['5$, 10$, US$5 or US$6']],
  ['$5-$10', ['$5-$10']],
  ['costs $5, or 6$', ['costs $5, or 6$']],
  ['a $$x$$', ['a ', '[x]']],
  ['a $$x$$ b', ['a ', '[x]', ' b']],
])('typing %j gives %j', async (typed, expected) => {
  const memo = openMemo('<p></p>')
  memo.view.focus()
  await userEvent.keyboard(typed.replaceAll('{', '{{'))
  expect(written(memo).filter(Boolean)).toEqual(expected)
})

test('Backspace gives back what was typed, and code stays code', async () => {
  const memo = openMemo('<p></p><pre><code>x</code></pre><p></p>')
  memo.view.focus()
  await userEvent.keyboard('$HOME$[Backspace]x')
  expect(written(memo)[0]).toBe('$HOME$x')
  memo.commands.focus(memo.state.doc.child(0).nodeSize + 1)
  await userEvent.keyboard('$a$')
  expect(written(memo)[1]).toBe('$a$x')
})

test('the answer of the host finds its formula, and a broken formula is kept as typed', async () => {
  const memo = openMemo()
  const formula = (id: string, text: string) => ({ type: 'katex', attrs: { id, text } })
  memo.commands.setContent({ type: 'paragraph', content: [formula('a', '1'), formula('b', '2')] })
  memo.commands.setNodeSelection(1)
  memo.commands.handleKatex('update', { id: 'b', text: '\\frac{1}{' })
  expect(written(memo)[0]).toBe('<1><\\frac{1}{>')
  await expect.poll(() => memo.view.dom.querySelector('.katex-error')?.textContent).toBe('\\frac{1}{')
  memo.commands.handleKatex('update', { id: 'gone', text: '3' })
  expect(written(memo)[0]).toBe('<3><\\frac{1}{>')
})

test('the host’s field and a colleague change one formula', () => {
  updateHostProps({ device: 'Android' })
  const { editors, synchronise } = openSharedMemo(
    2,
    '<div data-type="katexBlock" data-id="x" data-text="a + b"></div>',
  )
  const [anna, ben] = editors
  editFormula(anna, 0, anna.view.nodeDOM(0) as Element)
  ben.commands.command(({ tr }) => Boolean(tr.setNodeAttribute(0, 'text', 'a + b^2')))
  synchronise()
  anna.commands.handleBlockKatex('update', { id: 'x', text: '2a + b' })
  expect(written(anna)).toEqual(['[2a + b^2]'])
  anna.commands.handleBlockKatex('update', { id: 'x', text: 'c' })
  expect(written(anna)).toEqual(['[c]'])
})

test('the form of a formula writes into that one, also when a colleague has put another before it', async () => {
  updateHostProps({ device: 'PC' })
  const formula = (id: string) => `<span data-type="katex" id="${id}" data-text="${id}"></span>`
  const { editors, synchronise } = openSharedMemo(2, `<p>${formula('x')} and ${formula('y')}</p>`)
  const [anna, ben] = editors
  editFormula(anna, 1, anna.view.nodeDOM(1) as Element)
  const form = await render(createElement(Suspense, null, createElement(FormulaEditor)))
  const source = form.getByRole('textbox', { name: 'Formula' })
  await expect.element(source).toBeVisible()
  ben.commands.insertContentAt(1, { type: 'katex', attrs: { id: 'new', text: 'new' } })
  synchronise()
  await source.fill('x^2')
  await userEvent.keyboard('{Enter}')
  expect(written(anna)).toEqual(['<new><x^2> and <y>'])
})

test.each([
  ['date', (memo: Editor) => memo.commands.insertDate({ timestamp: '0' })],
  ['katex', (memo: Editor) => memo.commands.createKatex({ text: 'y' })],
])(
  'a %s that the app inserts while the form of a formula is open stands behind that',
  async (type, insert) => {
    updateHostProps({ device: 'PC' })
    const memo = openMemo('<p>a <span data-type="katex" id="x" data-text="x"></span> b</p>')
    editFormula(memo, 3, memo.view.nodeDOM(3) as Element)
    const form = await render(createElement(Suspense, null, createElement(FormulaEditor)))
    await form.getByRole('textbox', { name: 'Formula' }).fill('x^2')
    insert(memo)
    const [, formula, inserted] = memo.state.doc.firstChild!.children
    expect([formula.attrs.text, inserted.type.name]).toEqual(['x^2', type])
  },
)

test.each([
  [
    'katex',
    '<p>one <span data-type="katex" id="x" data-text="x"></span> two</p><p>three</p>',
    ['one <x^2> two', 'three'],
  ],
  [
    'katexBlock',
    '<p>one</p><div data-type="katexBlock" id="x" data-text="x"></div><p>two</p>',
    ['one', '[x^2]', 'two'],
  ],
])(
  'what was written in the form of a %s that a colleague has deleted is put in its place',
  async (type, html, expected) => {
    updateHostProps({ device: 'PC' })
    const { editors, synchronise } = openSharedMemo(2, html)
    const [anna, ben] = editors
    const [{ position }] = formulasIn(anna.state.doc, type)
    editFormula(anna, position, anna.view.nodeDOM(position) as Element)
    const form = await render(createElement(Suspense, null, createElement(FormulaEditor)))
    const source = form.getByRole('textbox', { name: 'Formula' })
    await source.fill('x^2')
    ben.commands.deleteRange({ from: position, to: position + 1 })
    synchronise()
    await form.getByRole('button', { name: 'Done' }).click()
    expect(written(anna)).toEqual(expected)
    anna.commands.undo()
    expect(written(anna).join()).not.toContain('x')
  },
)

test('a formula runs nothing and leads nowhere', async () => {
  const memo = openMemo()
  const text =
    '\\href{javascript:run()}{x}\\includegraphics{https://evil.example/a}\\htmlData{a=b}{c}<img src=x: onerror=run()>'
  memo.commands.setContent({ type: 'katexBlock', attrs: { text } })
  await expect.poll(() => memo.view.dom.querySelector('.katex, .katex-error')).not.toBeNull()
  expect(memo.view.dom.querySelector('.formula :is(a, img, [onerror], [data-a])')).toBeNull()
})

const TEN_TIMES = '#1'.repeat(10)

test.each([
  `\\def\\a{${'x^2'.repeat(60)}}\\def\\b{${'\\a'.repeat(30)}}${'\\b'.repeat(30)}`,
  `\\def\\a#1{${TEN_TIMES}}\\def\\b#1{\\a{${TEN_TIMES}}}\\def\\c#1{\\b{${TEN_TIMES}}}\\c{\\c{x}}`,
  `\\def\\a#1{${'#1'.repeat(2400)}}\\a{${'x'.repeat(2400)}}`,
  `\\begin{matrix}${'&'.repeat(9_000)}\\end{matrix}`,
])('a formula that would freeze the page is shown as its source', async text => {
  const memo = openMemo()
  memo.commands.setContent({ type: 'katexBlock', attrs: { text } })
  await expect.poll(() => memo.view.dom.querySelector('.formula-content')?.ariaBusy).toBe(null)
  expect(memo.view.dom.querySelector('.formula-content')?.textContent).toBe(text)
})

test('a long formula may use its own macros in every line', async () => {
  const memo = openMemo()
  const lines = '\\vect{a} &= \\RR \\cdot \\vect{b} \\\\ '.repeat(100)
  const text = `\\newcommand{\\vect}[1]{\\mathbf{#1}}\\newcommand{\\RR}{\\mathbb{R}}\\begin{aligned}${lines}\\end{aligned}`
  memo.commands.setContent({ type: 'katexBlock', attrs: { text } })
  await expect.poll(() => memo.view.dom.querySelector('.formula-content')?.ariaBusy).toBe(null)
  expect(memo.view.dom.querySelector('.formula-content .katex')).not.toBeNull()
})
