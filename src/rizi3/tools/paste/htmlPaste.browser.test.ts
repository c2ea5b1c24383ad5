import type { Editor } from '@tiptap/core'
import { NodeSelection, type Selection, TextSelection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createPageEditor } from '../../app/editor/createPageEditor.ts'
import { CommentExtensionKit } from '../../kits/commentKit.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { orderedListMarkerText } from '../export/listMarkers.ts'
import { parsePastedColor } from './html/normalizePastedColor.ts'
import { loadConverters } from './markdownPaste.ts'
import { pasteInto } from './testing/pasteInto.ts'

let memo: Editor

beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  memo = openMemo()
  await loadConverters()
})
afterEach(() => document.body.replaceChildren())

const outline = () =>
  memo.state.doc.children.map(node => node.toString().replaceAll('paragraph', 'p')).join(' ')

const note = (text: string, size: number, weight = 400, font = 'Helvetica') =>
  `<p style="margin: 0px; font: ${size}px ${font}; -webkit-text-stroke: #000"><span style="font-kerning: none; font-weight: ${weight}">${text}</span></p>`

const wordItem = (text: string, level: number, marker: string) =>
  `<p class=MsoListParagraph style='text-indent:-18pt;mso-list:l0 level${level} lfo1'><![if !supportLists]><span><span style='mso-list:Ignore'>${marker}<span>&nbsp;&nbsp; </span></span></span><![endif]>${text}<o:p></o:p></p>`

const officeTask = (text: string, isDone: boolean) =>
  `<li dir="ltr" role="checkbox" aria-checked="${isDone}" style="list-style-type:none;"><img src="data:image/png;base64,iVBORw0KGgo=" width="17.6px" height="17.6px" alt="${isDone ? '' : 'un'}checked" aria-roledescription="checkbox" style="margin-right:3px;" /><p dir="ltr" style="display:inline-block;" role="presentation"><span style="font-size:11pt;background-color:transparent;">${text}</span></p></li>`

test.each([
  [
    'lists of Word are lists',
    `<p>a</p>${wordItem('one', 1, '1.')}${wordItem('sub', 2, 'o')}${wordItem('two', 1, '2.')}<p>b</p>${wordItem('new', 1, '·')}`,
    'p("a") orderedList(listItem(p("one"), bulletList(listItem(p("sub")))), listItem(p("two"))) p("b") bulletList(listItem(p("new")))',
  ],
  [
    'items of a list that begin with a picture or a heading',
    `<ul><li><a href="https://a.com"><img src="data:,"></a><br>one</li><li><img src="data:,"> <h3>two</h3><p>more</p></li>
    <li><div><h4>three</h4></div></li><li>four <img src="data:,"></li></ul>`,
    'bulletList(listItem(p("one"), image), listItem(p("two"), image, p("more")), listItem(p("three")), listItem(p("four"), image))',
  ],
  [
    'pictures in paragraphs have no empty lines around them, and stay in their items',
    '<p>a</p><p><a href="https://a.com"><img src="data:,"></a></p><p><img src="data:,"><br>b</p><ol><li><p><img src="data:,"></p></li><li>c</li></ol>',
    'p("a") image image p("b") orderedList(listItem(p, image), listItem(p("c")))',
  ],
  [
    'emoji of mails and chats are text',
    '<p>a<img src="https://a.com/1.png" alt="👍🏽"><img src="https://a.com/2.png" alt=":tada:">b <img src="data:," alt="1"></p>',
    'p("a👍🏽:tada:b") image',
  ],
  [
    'lines of code that are blocks, without what a page shows around it',
    `<p>a</p><pre><div>python <button>Copy</button></div><div><code class="language-python"><div>if a:</div><div><br></div><div>  b</div></code></div></pre>`,
    'p("a") codeBlock("if a:\\n\\n  b") p',
  ],
  [
    'lines that a chat parts with empty elements',
    '<span>a<span style="display: block; height: 8px"></span>b</span><span style="display: block">c</span>',
    'p("a", hardBreak, "b") p("c")',
  ],
  [
    'formulas that KaTeX has drawn',
    `<p>a <span class="katex"><span class="katex-mathml"><math><semantics><mrow><mn>10</mn></mrow><annotation encoding="application/x-tex">10^6</annotation></semantics></math></span><span class="katex-html"><span>106</span></span></span></p>`,
    'p("a ", katex)',
  ],
  [
    'an invoice by mail, without the tables that only frame it',
    `<table><tr><td></td><td><table><tr><td><img src="data:,"></td></tr><tr><td>&nbsp;</td></tr><tr><td>
    <table><tr><td>Hello</td></tr><tr><td>This is it:</td></tr></table>
    <table><tr><td colspan="2">Desks</td></tr><tr><td>24</td><td>€ 90</td></tr></table>
    <table><tr><td><a href="https://a.com">Pay</a></td></tr></table></td></tr></table></td></tr></table>`,
    'image p("Hello") p("This is it:") table(tableRow(tableCell(p("Desks"))), tableRow(tableCell(p("24")), tableCell(p("€ 90")))) p(link("Pay"))',
  ],
  [
    'a table within a cell becomes lines there',
    '<table><tr><td>a</td><td>b<table><tr><td>c</td><td>d</td></tr></table></td></tr></table>',
    'table(tableRow(tableCell(p("a")), tableCell(p("b"), p("c"), p("d")))) p',
  ],
  [
    'the caption of a table stands above it',
    '<table><caption>Costs</caption><tr><td>1</td></tr></table>',
    'p("Costs") table(tableRow(tableCell(p("1")))) p',
  ],
  [
    'notes get their headings and code back',
    [
      note('Plan', 28, 700),
      note('', 12),
      note('Part', 20, 700),
      note('text', 12),
      note('bold text', 12, 700),
      note('const a = 1', 12, 400, 'Menlo'),
      note('', 12, 400, 'Menlo'),
      note('log(a)', 12, 400, 'Menlo'),
    ].join(''),
    'heading("Plan") heading("Part") p("text") p(bold("bold text")) codeBlock("const a = 1\\n\\nlog(a)") p',
  ],
  [
    'formulas in text, none between prices or in code',
    '<p>a $x$, \\(y\\), $5 and $6 <code>$z$</code></p>',
    'p("a ", katex, ", ", katex, ", $5 and $6 ", code("$z$"))',
  ],
  [
    'a checklist of an online office program is a task list',
    `<meta charset='utf-8'><b style="font-weight:normal;" id="docs-internal-guid-1"><ul style="margin-top:0;padding-inline-start:28px;">${officeTask('one', true)}<ul>${officeTask('sub', false)}</ul>${officeTask('two', false)}</ul></b><br class="Apple-interchange-newline">`,
    'taskList(taskItem(p("one"), taskList(taskItem(p("sub")))), taskItem(p("two")))',
  ],
  [
    'checklists of code hosts and note apps are task lists',
    `<ul class="contains-task-list"><li class="task-list-item"><input type="checkbox" checked disabled> one</li></ul><p>a</p>
    <ul><li>[ ] two</li><li>[x] <b>three</b></li><li>four</li></ul><p>b</p><ul style="--en-todo:true"><li style="--en-checked:true"><div>five</div></li></ul>`,
    'taskList(taskItem(p("one"))) p("a") taskList(taskItem(p("two")), taskItem(p(bold("three"))), taskItem(p("four"))) p("b") taskList(taskItem(p("five")))',
  ],
  [
    'an empty line stays one line',
    `<b style="font-weight:normal"><p>a</p><br><p>b</p><br><br><p>c<br>d</p></b><div>e</div><div><br></div><div>f</div><p><o:p>&nbsp;</o:p></p><p>g</p>`,
    'p("a") p p("b") p p p("c", hardBreak, "d") p("e") p p("f") p p("g")',
  ],
  [
    'highlighted text, but not the page behind it',
    `<p><span style='background:yellow;mso-highlight:yellow'>a</span> <span style="color: rgb(0, 0, 0); background-color: rgb(253, 246, 227); display: inline !important; float: none;">b</span> <span style="background-color:transparent">c</span></p>`,
    'p(highlight("a"), " b c")',
  ],
  [
    'raised and lowered numbers stay apart, and so do terms',
    `<dl><dt>m<sup>2</sup></dt><dd>10<span style="vertical-align: super">-6</span></dd><dt>H<sub>2</sub>O</dt></dl><p>5<sup>th</sup></p>`,
    'p("m²") p("10⁻⁶") p("H₂O") p("5th")',
  ],
  ['raised numbers of another editor', '<p data-pm-slice="1 1 []">10<sup>6</sup></p>', 'p("10⁶")'],
  [
    'links lead to sites, not to files beside the page that was copied',
    '<p><a href="https://a.com">a</a> <a href="www.b.com">b</a> <a href="c.md">c.md</a> <a href="#d">d</a></p>',
    'p(link("a"), " ", link("b"), " c.md d")',
  ],
  [
    'links bring no underline, which would go on below the words behind them',
    `<p><u>a</u> <a href="https://b.com" style="text-decoration: underline">b</a> <a href="https://c.com"><u>c</u></a>
    <a href="#d"><u>d</u></a></p>`,
    'p(underline("a"), " ", link("b"), " ", link("c"), " d")',
  ],
  [
    'a single cell of a spreadsheet is text',
    '<style>td { color: black }</style><table><col width="64"><tr><td height="20">7 <b>kg</b></td></tr></table>',
    'p("7 ", bold("kg"))',
  ],
  [
    'a page of plain text is read as the Markdown that it shows',
    '<meta charset="utf-8"><span style="color: rgb(1, 2, 3)"># Title</span><br><span>- one</span>',
    'heading("Title") bulletList(listItem(p("one")))',
  ],
])('%s', (_name, html, expected) => {
  const text = new DOMParser().parseFromString(html.replace('<br>', '\n'), 'text/html').body.textContent
  pasteInto(memo, { 'text/html': html, 'text/plain': text })
  expect(outline()).toBe(expected)
})

/** The lines of a memo with the markers that its lists show. */
function shownLines(): string[] {
  return [...memo.view.dom.querySelectorAll('h1, p')].map(line => {
    const item = line.previousElementSibling ? null : line.closest('li')
    const list = item?.parentElement
    if (!list) return line.textContent
    const { listStyleType } = getComputedStyle(list)
    if (!(list instanceof HTMLOListElement)) return `• ${line.textContent}`
    const number = list.start + [...list.children].indexOf(item)
    return `${orderedListMarkerText(number, listStyleType)} ${line.textContent}`
  })
}

test.each([
  [['1 3.', '1 4.'], '3. 4.'],
  [['1 1.', '0 text', '1 2.'], '1. text 2.'],
  [['1 (a)', '1 (b)'], 'a. b.'],
  [['1 h)', '1 i)'], 'h. i.'],
  [['1 IV.', '2 i.', '2 ii.'], 'IV. i. ii.'],
  [['1 （1）', '2 ①', '2 ②'], '1. 1. 2.'],
  [['1 九、', '1 十、', '1 十一、'], '9. 10. 11.'],
  [['1 ·', '1 1.', '1 2.', '1 1.', '1 o', '1 §'], '• 1. 2. 1. • •'],
  [['1 1.', '2 1.1', '2 1.2', '3 a)', '1 2.'], '1. 1.1 1.2 a. 2.'],
  [['1 § 1', '2 (1)', '2 (2)', '1 § 2'], '§ 1 1. 2. § 2'],
  [['1 第一条', '1 第二条'], '第一条 第二条'],
])('lists of Word with the markers %j', (items, expected) => {
  const lines = items.map(item => {
    const [, level, marker] = /^(\d) (.*)/.exec(item)!
    return level === '0' ? `<p>${marker}</p>` : wordItem('', Number(level), marker)
  })
  pasteInto(memo, { 'text/html': lines.join('') })
  expect(
    shownLines()
      .map(line => line.trim())
      .join(' '),
  ).toBe(expected)
})

test.each([
  ['words', (): Selection => TextSelection.create(memo.state.doc, 1, 4)],
  ['cards', () => NodeSelection.create(memo.state.doc, 5)],
  ['cells', () => CellSelection.create(memo.state.doc, 8, 13)],
])('pasting nothing leaves selected %s alone', (_what, selection) => {
  memo.commands.setContent('<p>one</p><hr><table><tr><td>a</td><td>b</td></tr></table>')
  memo.view.dispatch(memo.state.tr.setSelection(selection()))
  const before = outline()
  pasteInto(memo, {})
  pasteInto(memo, { 'text/html': '<meta charset="utf-8">' })
  expect(outline()).toBe(before)
})

test('columns of a spreadsheet are as wide as those of other tables', () => {
  const columns = '<colgroup><col width=31><col width=40></colgroup>'
  pasteInto(memo, { 'text/html': `<table>${columns}<tr><td>Description</td><td>2</td></tr></table>` })
  const [one, two] = [...memo.view.dom.querySelectorAll('td')].map(cell => cell.getAttribute('colwidth'))
  expect(Number(one)).toBeGreaterThan(100)
  expect(two).toBe(one)
})

test.each([
  ['rgb(0, 0, 0)', null],
  ['#333', null],
  ['red', '#D83931'],
  ['hsl(240 100% 50%)', '#245BDB'],
  ['var(--text)', 'var(--text)'],
])('text in %s', (color, expected) => {
  pasteInto(memo, { 'text/html': `<p><b>a</b> <span style="color: ${color}">b</span></p>` })
  const [mark] = memo.state.doc.firstChild!.lastChild!.marks
  expect(mark ? parsePastedColor(mark.attrs.color) : null).toEqual(expected && parsePastedColor(expected))
})

test('pictures that only the copying program can open are left out, with a notice', async () => {
  const html = `<p class=MsoNormal>a<img width=5 src="file:///C:/Users/NAME/AppData/Local/Temp/clip_image001.png"></p>
    <p>b<img src="cid:part1@mail"></p>`
  pasteInto(memo, { 'text/html': html, 'text/plain': 'a\nb' })
  expect(outline()).toBe('p("a") p("b")')
  await expect.poll(() => document.querySelector('.richkit-toast')?.textContent).toMatch(/^Some pictures/)
})

test('a comment gets the ticks of a checklist, not the name of their pictures', () => {
  const element = document.body.appendChild(document.createElement('div'))
  const comment = createPageEditor({ element, extensions: CommentExtensionKit() })
  pasteInto(comment, {
    'text/html': `<ul>${officeTask('one', true)}</ul><p><img src="https://a.example/b.png"></p>`,
  })
  expect(comment.state.doc.toString()).toBe('doc(taskList(taskItem(paragraph("one"))), paragraph("[Image]"))')
})

test('hostile HTML runs nothing and loads nothing but its pictures', async () => {
  const run = vi.fn()
  Object.assign(window, { run })
  const html = `<p onclick="run()"><b>text</b><img src="data:image/png,x" onerror="run()"><svg onload="run()"></svg>
    <a href="javascript:run()">link</a><iframe srcdoc="<script>parent.run()</script>"></iframe>
    <link rel="stylesheet" href="/never.css"><span style="background: url(/never.png)">$\\href{javascript:run()}{x}$</span></p>`
  pasteInto(memo, { 'text/html': html, 'text/plain': '<img src=x onerror=run()>' })
  // The error of a later picture comes after theirs.
  await new Promise(onerror => Object.assign(new Image(), { onerror, src: 'data:image/png,x' }))
  for (const element of memo.view.dom.querySelectorAll<HTMLElement>('a, span')) element.click()
  expect(run).not.toHaveBeenCalled()
  expect(memo.getHTML()).not.toMatch(/onerror|onclick|iframe|href="javascript/)
  expect(performance.getEntriesByType('resource').some(({ name }) => name.includes('never'))).toBe(false)
})
