import type { Editor } from '@tiptap/core'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createPageEditor } from '../../app/editor/createPageEditor.ts'
import { CommentExtensionKit } from '../../kits/commentKit.ts'
import { openMemo } from '../../testing/testMemo.ts'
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
    `<b style="font-weight:normal"><p>a</p><br><p>b</p><br><br><p>c<br>d</p></b><div>e</div><div><br></div><div>f</div>`,
    'p("a") p p("b") p p p("c", hardBreak, "d") p("e") p p("f")',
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
  [
    'links lead to sites, not to files beside the page that was copied',
    '<p><a href="https://a.com">a</a> <a href="www.b.com">b</a> <a href="c.md">c.md</a> <a href="#d">d</a></p>',
    'p(link("a"), " ", link("b"), " c.md d")',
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
