import type { Editor } from '@tiptap/core'
import { Slice } from '@tiptap/pm/model'
import standard from 'commonmark-spec/spec.txt?raw'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { samples } from '../../../../devhost/content/samples.ts'
import { createPageEditor } from '../../app/editor/createPageEditor.ts'
import { contentAs, loadMarkdown } from '../../editing/content/contentAs.ts'
import { CommentExtensionKit } from '../../kits/commentKit.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { markdownToSlice } from './markdown/markdownToSlice.ts'
import { loadConverters } from './markdownPaste.ts'
import { pasteInto } from './testing/pasteInto.ts'

let memo: Editor

beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  memo = openMemo()
  await loadConverters()
})
afterEach(() => document.body.replaceChildren())

/** The blocks of a memo, briefly: `list(item(text *marked*))`. */
function outline({ state }: Editor): string {
  const blocks: string[] = []
  state.doc.forEach(node => void blocks.push(node.toString().replaceAll('paragraph', 'p')))
  return blocks.join(' ')
}

test.each([
  ['# Title\n\ntext', 'heading("Title") p("text")'],
  ['one\ntwo **bold**', 'p("one", hardBreak, "two ", bold("bold"))'],
  ['==seen== a==b a === b', 'p(highlight("seen"), " a==b a === b")'],
  ['这是**重要**的，**注意：**请看', 'p("这是", bold("重要"), "的，", bold("注意："), "请看")'],
  ['(*a*) _b_, __c__. ~~d~~', 'p("(", italic("a"), ") ", italic("b"), ", ", bold("c"), ". ", strike("d"))'],
  ['**-5%** *"a"*', 'p(bold("-5%"), " ", italic("\\"a\\""))'],
  ['a\n---\nb', 'p("a") horizontalRule p("b")'],
  ['3. c\n5. e\n6. f', 'orderedList(listItem(p("c"))) orderedList(listItem(p("e")), listItem(p("f")))'],
  ['1. 2026. 12. 27 **a**\n2. b', 'orderedList(listItem(p("2026. 12. 27 ", bold("a"))), listItem(p("b")))'],
  [
    '==a **b** ~~c~~== $x$',
    'p(highlight("a "), bold(highlight("b")), highlight(" "), strike(highlight("c")), " ", katex)',
  ],
  ['<u>under</u> `x<br>`<br>y', 'p(underline("under"), " ", code("x<br>"), hardBreak, "y")'],
  ['- [x] done\n- [ ] open', 'taskList(taskItem(p("done")), taskItem(p("open")))'],
  ['- # Title\n- ```\n  code\n  ```', 'bulletList(listItem(p("Title")), listItem(p, codeBlock("code")))'],
  ['- the price;\n- the term;', 'bulletList(listItem(p("the price;")), listItem(p("the term;")))'],
  [
    'Anna\n- API\nBen\n1. docs\nsoon\n2. tests',
    'p("Anna") bulletList(listItem(p("API"))) p("Ben") orderedList(listItem(p("docs"))) p("soon") orderedList(listItem(p("tests")))',
  ],
  [
    '> When?\n> Where?\nAt 10.\n> Who?\nAll.',
    'blockquote(p("When?", hardBreak, "Where?")) p("At 10.") blockquote(p("Who?")) p("All.")',
  ],
  [
    '- an item of a mail that goes on until its line is full, and then\nin the next\n- ```\n  - a\n  ```\n```\n- a\nb\n```',
    'bulletList(listItem(p("an item of a mail that goes on until its line is full, and then", hardBreak, "in the next")), listItem(p, codeBlock("- a"))) codeBlock("- a\\nb") p',
  ],
  [
    '1. one\n  a. sub\n  b. sub',
    'orderedList(listItem(p("one"), orderedList(listItem(p("sub")), listItem(p("sub")))))',
  ],
  ['i. one\nii. two', 'orderedList(listItem(p("one")), listItem(p("two")))'],
  ['```\na. one\nb. two\n```', 'p codeBlock("a. one\\nb. two") p'],
  ['```mermaid\na --> b\n```', 'codeDiagram'],
  ['a $x$, $$y$$', 'p("a ", katex, ", ", katex)'],
  ['$$\nx\n$$', 'katexBlock'],
  ['$$ never closed\n\n**text**', 'p("$$ never closed", hardBreak, hardBreak, "**text**")'],
  ['$5 **and** $6', 'p("$5 ", bold("and"), " $6")'],
  ['text ![a](https://files.orvik.com/a.png) more', 'p("text ") image p(" more")'],
  ['[![a](https://files.orvik.com/a.png)](LICENSE.md)', 'image'],
  ['# ![a](https://files.orvik.com/a.png)', 'heading(link("a"))'],
  [
    '[a][1] [^n]\n\n[1]: https://a.com\n[2]: https://b.com\n\n[^n]: note',
    'p(link("a"), " [^n]") p("[2]: https://b.com") p("[^n]: note")',
  ],
  [
    '[`code`](https://a.com) [a](www.a.com) <b@a.com> [bad](javascript:run()) [c](c.md) ![d](d.png)',
    'p(link("code"), " ", link("a"), " ", link("b@a.com"), " [bad](javascript:run()) [c](c.md) ![d](d.png)")',
  ],
  ['[a] **b** [a](#a)\n\n[a]: https://a.com', 'p(link("a"), " ", bold("b"), " a")'],
  ['<u>a</u> Set<U>', 'p(underline("a"), " Set<U>")'],
  ['**P**ortable **D**oc, x**2', 'p(bold("P"), "ortable ", bold("D"), "oc, x**2")'],
  ['__Call__ __init__, **not** __main__.', 'p(bold("Call"), " __init__, ", bold("not"), " __main__.")'],
  ['CO$_2$, H$_2$O, 5$\\mu$m', 'p("CO", katex, ", H", katex, "O, 5", katex, "m")'],
  ['Mass: $m = E/c^2$', 'p("Mass: ", katex)'],
  ['**Price** ($), cost ($), 5$, 10$', 'p(bold("Price"), " ($), cost ($), 5$, 10$")'],
  ['5$-10$ **now** $HOME/$USER, $n$th', 'p("5$-10$ ", bold("now"), " $HOME/$USER, ", katex, "th")'],
  ['~~~\na\n~~~\nb', 'p codeBlock("a") p("b")'],
  [
    '**Title**\n~~~~~~~~~\na\n~~~~~~~~~\nb',
    'p(bold("Title"), hardBreak, "~~~~~~~~~", hardBreak, "a", hardBreak, "~~~~~~~~~", hardBreak, "b")',
  ],
  [
    '|a|b|\n|-|-|\n|c|',
    'table(tableRow(tableHeader(p("a")), tableHeader(p("b"))), tableRow(tableCell(p("c")), tableCell(p))) p',
  ],
  ['**Name:** Anna\n  Berlin', 'p(bold("Name:"), " Anna", hardBreak, "Berlin")'],
  ['| | |\n|-|-|\n|a|b|', 'table(tableRow(tableCell(p("a")), tableCell(p("b")))) p'],
])('Markdown %j', (markdown, expected) => {
  // Else Tiptap's paste rules would do half of it.
  expect(markdownToSlice(markdown, memo.schema)).not.toBeNull()
  pasteInto(memo, { 'text/plain': markdown })
  expect(outline(memo)).toBe(expected)
  memo.state.doc.check()
})

test.each([
  '5*6*7 costs $5 and $6',
  'cd $HOME/$USER if x==1 and y==2',
  '    indented\n<b>tag</b> https://a.com',
  '9:00~12:00, 14:00~18:00',
  '10~20, 30~40',
  '长*宽*高 = 10*20*30',
  'x**2 + y**2',
  'PATH=~/bin:~/go/bin',
  'def __init__(self, x):\n    self.x = x',
  'if __name__ == "__main__":\n    run(__file__)',
  'rm *.js *.ts',
  "glob('**/*.ts', '**/*.js') src/**/*.ts **/dist/**",
  'SELECT count(*), sum(*) /*all*/',
  '(a+b)*c*(d+e)',
  '{"a": "*", "b": "*"}',
  '电话：138****1234，139****5678',
  'Regards\n-- \nTom',
  '2026. 12. 27 회의\n2026. 12. 29 휴가',
  '27. 12. 2026',
  'Price ($), cost ($), 5$, 10$',
  'robocopy \\\\a\\c$\\data \\\\b\\d$\\data',
  'A. Smith called',
  'a &lt; b &amp;&amp; c > d',
  'Title\n~~~~~\ntext',
])('%j is no Markdown', text => {
  pasteInto(memo, { 'text/plain': text })
  expect(memo.getText({ blockSeparator: '\n' })).toBe(text)
  expect(memo.state.doc.children.every(({ type }) => type.name === 'paragraph')).toBe(true)
  expect(memo.getHTML()).not.toMatch(/<(em|s|strong|mark|code)>/)
})

test('pasted text names files: only full addresses in it are links', () => {
  pasteInto(memo, {
    'text/plain': 'See CONTRIBUTING.md,\nwww.a.com, b@a.com, https://a.com/b_c and\nREADME.md',
  })
  const links = [...memo.view.dom.querySelectorAll('a')].map(({ textContent }) => textContent)
  expect(links).toEqual(['www.a.com', 'b@a.com', 'https://a.com/b_c'])
  memo.commands.setContent('<p>old</p>')
  for (const text of ['README.md', 'https://a.com']) {
    memo.commands.selectAll()
    pasteInto(memo, { 'text/plain': text })
  }
  expect(outline(memo)).toBe('p(link("README.md"))')
})

test('a numbered line pasted into code stays in it', () => {
  memo.commands.setContent('<pre><code>ab</code></pre>')
  memo.commands.setTextSelection(4)
  pasteInto(memo, { 'text/plain': '1. one' })
  expect(outline(memo)).toContain('codeBlock("a1. oneb")')
})

test('what formatted text shows is not read as Markdown once more', () => {
  const shown = 'a *b* `c` ~~d~~ ==e=='
  pasteInto(memo, {
    'text/html': `<p><b>${shown}</b> https://a.com</p>`,
    'text/plain': `${shown} https://a.com`,
  })
  expect(outline(memo)).toBe(`p(bold("${shown}"), " ", link("https://a.com"))`)
})

test('tables fill up to a limit, and many signs, brackets and levels take no time', () => {
  const rows = (count: number, row: string) =>
    `${row}\n${'-|'.repeat(row.split('|').length - 1)}\n${`${row}\n`.repeat(count)}`
  expect(markdownToSlice(rows(150, 'a|b|'), memo.schema)!.content.firstChild!.childCount).toBe(151)
  const wide = `${'a|'.repeat(250)}\n${'-|'.repeat(250)}\n${'a|\n'.repeat(250)}`
  expect(markdownToSlice(wide, memo.schema)!.content.firstChild!.type.name).toBe('paragraph')
  const sparse = `${'a|'.repeat(100)}\n${'-|'.repeat(100)}\n${'a|\n'.repeat(100)}\n`
  const blocks = markdownToSlice(sparse.repeat(10), memo.schema)!.content.content
  expect(blocks.filter(({ type }) => type.name === 'table')).toHaveLength(1)
  const signs = markdownToSlice(`**a** ${'*a_'.repeat(20_000)}`, memo.schema)!
  expect(signs.content.firstChild!.childCount).toBeGreaterThan(1)
  const data = Array.from({ length: 5000 }, (_, id) => ({ id, page: 'https://a.com/', tags: ['one'] }))
  expect(markdownToSlice(JSON.stringify(data), memo.schema)).toBeNull()
  for (const sign of ['> ', '- ']) {
    const { openStart } = Slice.maxOpen(markdownToSlice(`${sign.repeat(3000)}a`, memo.schema)!.content)
    expect(openStart).toBeLessThan(250)
  }
})

test.each([
  ['python', 'p codeBlock("# one")'],
  ['markdown', 'heading("one")'],
])('%s from a code editor', (mode, expected) => {
  const html = '<div style="font-family: Menlo"><div><span style="color: #00f"># one</span></div></div>'
  const forms = { 'vscode-editor-data': JSON.stringify({ mode }), 'text/html': html, 'text/plain': '# one' }
  pasteInto(memo, forms)
  expect(outline(memo)).toContain(expected)
})

test("a database's name and summary are no text of the memo", () => {
  const slice = markdownToSlice('<!-- database:t%201 -->\n\n> Plan · 3 rows\n\n**end**', memo.schema)!
  expect(slice.content.toString()).toBe('<gridTable, paragraph(bold("end"))>')
  expect(slice.content.firstChild!.attrs.tableId).toBe('t 1')
})

test('a paste is one undo step, apart from the typing before it', () => {
  const [shared] = openSharedMemo(1, '<p>one</p>').editors
  shared.commands.insertContentAt(4, ' two')
  pasteInto(shared, { 'text/plain': '\n# Title\n\n- item\n- item' })
  shared.commands.undo()
  expect(shared.getText()).toBe('one two')
})

test('the next word stands behind lines that come from the clipboard of a keyboard', async () => {
  memo.commands.setContent('<p>Hello</p>')
  memo.view.focus()
  memo.commands.setTextSelection(6)
  await cdp().send('Input.insertText', { text: ' all,\n\nsee you\nsoon' })
  await userEvent.keyboard('!')
  expect(outline(memo)).toBe('p("Hello all,") p p("see you") p("soon!")')
})

test('a comment keeps the words of blocks that it has no room for', () => {
  const element = document.body.appendChild(document.createElement('div'))
  const comment = createPageEditor({ element, extensions: CommentExtensionKit() })
  pasteInto(comment, {
    'text/plain': '# Title\n\n![Plan](https://a.com/a.png)\n\n|a|\n|-|\n|b|\n\n$$\nx\n$$',
  })
  for (const word of ['Title', 'Plan', 'a', 'b']) expect(comment.getText()).toContain(word)
  comment.state.doc.check()
  const diagram =
    '<div data-pm-slice="0 0 []" data-type="codeDiagram" data-diagram-lang="mermaid" data-diagram-src="graph TD"></div>'
  comment.commands.clearContent()
  pasteInto(comment, { 'text/html': diagram, 'text/plain': '[Mermaid]' })
  expect(comment.getJSON().content![0]).toMatchObject({
    type: 'codeBlock',
    content: [{ text: 'graph TD' }],
  })
  comment.commands.clearContent()
  const cards =
    '<p>Cards</p><div data-type="mindMap" data-mindmap-data="{}"></div><div data-type="flowBlot" data-flow-blot-title="Leave"></div>'
  pasteInto(comment, { 'text/html': cards, 'text/plain': 'Cards' })
  expect(comment.getText()).toMatch(/\[Mind map\]\s+\[.+\] Leave/i)
  comment.commands.clearContent()
  pasteInto(comment, { 'text/html': '<p>See <img src="data:,"> here</p>', 'text/plain': 'See here' })
  expect(comment.getText()).toBe('See [Image] here')
})

test("every word of the sample memo's Markdown is there when that is pasted back", async () => {
  await loadMarkdown()
  // The server copies databases.
  const content = samples.flatMap(sample => sample.content).filter(({ type }) => type !== 'gridTable')
  memo.commands.setContent({ type: 'doc', content: content as never })
  const markdown = contentAs(memo, 'markdown')
  const target = openMemo()
  pasteInto(target, { 'text/plain': markdown })
  const pasted = JSON.stringify(target.getJSON())
  const words = markdown.match(/[\p{L}\p{N}]+/gu)!
  expect(words.filter(word => !pasted.includes(word))).toEqual([])
})

test('no example of the CommonMark standard makes an invalid memo or loses words', () => {
  const examples = [...standard.matchAll(/^`{32} example\n(.*?)^\.\n(.*?)^`{32}$/gms)]
  expect(examples.length).toBeGreaterThan(600)
  for (const [, ...forms] of examples) {
    const [markdown, html] = forms.map(form => form.replaceAll('→', '\t'))
    const slice = markdownToSlice(markdown, memo.schema)
    if (!slice) continue
    const { doc } = memo.state.tr.replaceSelection(slice)
    doc.check()
    // Amid a word, stars stay what they are.
    const pasted = (doc.textContent + JSON.stringify(doc)).replaceAll('*', '')
    const shown = new DOMParser().parseFromString(html, 'text/html').body.textContent
    const lost = shown.match(/[\p{L}\p{N}]+/gu)?.filter(word => !pasted.includes(word))
    expect(lost ?? [], markdown).toEqual([])
  }
})
