import type { Editor } from '@tiptap/core'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { runAction } from '../../editing/actions.ts'
import { rememberCopiedMarkdown } from '../../editing/content/copiedMarkdown.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { loadConverters } from './markdownPaste.ts'
import { pasteInto } from './testing/pasteInto.ts'

beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  await loadConverters()
})
afterEach(() => {
  document.body.replaceChildren()
  vi.restoreAllMocks()
})

const TEXTS = {
  'a call in code': 'this.handlers[type](event)',
  'a job title': 'Projektleiter [Bau](m/w/d)',
  TypeScript: `export class Bus<T extends Record<string, unknown>> {
  private readonly handlers: { [K in keyof T]?: ((event: T[K]) => void)[] } = {}

  emit<K extends keyof T>(type: K, event: T[K]) {
    for (const handler of this.handlers[type] ?? []) handler(event)
    this.listeners[type]?.[0](event) && this.last_event[type]()
    const cost = price * amount * (1 + tax_rate) // in $ or €
    return \`\${type}: \${cost}\`
  }
}`,
  'C++':
    'std::vector<std::string> names;\nstd::map<int, Set<U>> ids; // a && b || !c\nfn[i](x.y) = *p++ * 2;',
  Python: `def area(*args, **kwargs):
    """Returns x**2 + y**2."""
    if args[0] &lt; 3 and __name__ == "__main__":
        return callbacks[key](args[0])[1:-1]`,
  'a shell session': `$ export PATH=$HOME/bin:$PATH; echo "$USER" && cd ~/src
$ grep -rn "\\[ERROR\\]" logs/*.log | awk '{print $1" "$2}' > out_1.txt
drwxr-xr-x 2 root root 4096 node_modules`,
  'a log': `[2026-12-28 09:14:02] [INFO] worker-1: started (pid=4711)
[2026-12-28 09:14:03] [WARN](db.pool) 3 of 10 connections busy*, retry in 5s
~~~~~~~~~~~~~~~~~~~~
java.io.IOException: C:\\temp\\new_file.txt <not found>
    at com.example.Main.<init>(Main.java:42)`,
  'a chat': `[Tom]: ok
[Anna]: https://a.example/plan_v2
[Tom]: thanks :) see you @ 9:00~9:30
[Anna]: *waves* ^^`,
  'a chat in which names are said once': '[Tom]: yes\n[Anna]: me too [Tom]',
  'a CV': `Anna Müller – Projektleiterin [Hochbau](w/m/d)
anna.mueller@example.com | +49 (0)170 1234567 | www.example.com/anna_m
03/2019 – heute: Bauleitung, Budget 2,5 Mio. € (+12 %)
- Sprachen: Deutsch (C2), C++/C#
- Führerschein: B, BE`,
  'a recipe': `# Pancakes (4–6)
- 1½ cups flour, 2 Tbsp. sugar
- 3 eggs [*large*]
1. Whisk & rest for 20 min.
2. Fry at ~180 °C; 2–3 min/side.

Cost: $5 or $6, **P**retty **G**ood!`,
  'a German contract': `§ 1 Vertragsgegenstand
(1) Der Auftragnehmer [im Folgenden: "AN"](siehe Anlage 1) erbringt die Leistungen gem. § 631 BGB.
(2) Die Vergütung beträgt 12.500,00 € zzgl. 19 % USt.*, zahlbar bis
15. Januar 2027
1.1 Fristen: s. Ziff. 4.2 lit. a) – c)`,
  'a Chinese contract': `第一条 合同标的
甲方【北京某某公司】（以下简称“甲方”）与乙方[李*明](身份证：1101****0012)
1、总价：人民币￥12,500.00元（大写：壹万贰仟伍佰元整）
2、付款：签约后5~7个工作日内支付30%，余款于2027年1月15日前付清。
（一）违约金：每日0.5‰；`,
  'a manual': `# Tool
See [how to help](CONTRIBUTING.md) and ![a picture](img/a.png).
Set \`x\` in config.yml, then export $HOME/$USER **now**.
[guide]: docs/guide.md`,
  'a pattern in a shell': 'find . -name \\*.ts | grep -v "\\[id\\]"',
  'text about code': 'Write &lt; for <, \\_ for _, and\n    \\n for a new line.',
}

test.each(Object.entries(TEXTS))('%s arrives as it was written, also as Markdown', async (_name, written) => {
  // An empty line of Markdown only parts what stands above and below.
  const text = written.replace(/\n+/g, '\n')
  const shown = (memo: Editor) => shownIn(memo).replace(/\n+/g, '\n')
  const memo = openMemo()
  pasteInto(memo, { 'text/plain': written })
  expect.soft(shown(memo)).toBe(text)
  const markdown = await copyAsMarkdown(memo)
  const copy = openMemo()
  pasteInto(copy, { 'text/plain': markdown })
  expect.soft(shown(copy), markdown).toBe(text)
})

const PLAIN_TEXTS = {
  'a shell script': `#!/bin/sh
# Deploys the app
cd /srv/app_v2

# then restart
for host in web-1 web-2; do
    # one by one
    ssh "$host" 'restart **now**'
done`,
  'a diff': `diff --git a/sum.ts b/sum.ts
--- a/sum.ts
+++ b/sum.ts
@@ -1,3 +1,4 @@
 let sum = 0
- return sum
+ return sum * 2
 ## Usage
+
+ # end`,
  Python: `# Prices are in cents.
VAT = 0.19


class Item:
    def total(self):
        # round up
        return self.price * VAT`,
  'indented notes with addresses': `Deploy:
    see https://a.example/how_to/?a=1&b=2, then
    https://b.example/*/c (https://c.example) or https://d.example。
    Ask anna@example.com.`,
  settings: '# Database\nDB_HOST=localhost\n\n# Mail\nSMTP_PORT=587',
  'a table in a terminal': 'Mode   Name\n----   ----\n-a---  app_1.log\nd----  __pycache__',
  'a mail': 'Hi Anna,\n\nthank you.\nIt works.\n\n\nTom\n-- \nfiles_v2/a_b.pdf',
}

test.each(Object.entries(PLAIN_TEXTS))('%s keeps its signs and empty lines', async (_name, text) => {
  const memo = openMemo()
  pasteInto(memo, { 'text/plain': text })
  expect.soft(linesOf(memo)).toEqual(text.split('\n'))
  const markdown = await copyAsMarkdown(memo)
  // Another page doesn't know what has been copied here.
  for (const copied of [markdown, '']) {
    rememberCopiedMarkdown(copied)
    const copy = openMemo()
    pasteInto(copy, { 'text/plain': markdown })
    expect.soft(linesOf(copy), markdown).toEqual(text.split('\n'))
  }
})

const wordLine = (level: number, marker: string, text: string) =>
  `<p class=MsoListParagraph style='mso-list:l0 level${level} lfo1'><![if !supportLists]><span style='mso-list:Ignore'>${marker}<span>&nbsp;&nbsp; </span></span><![endif]>${text}<o:p></o:p></p>`

/** What programs put on the clipboard, and what a memo shows of it. */
const CLIPBOARDS: Record<string, [html: string, shown: string]> = {
  "Word's contract": [
    `<h1 style='mso-list:l1 level1 lfo2'><span style='mso-list:Ignore'>§ 3<span>&nbsp; </span></span>Vergütung</h1>
    ${wordLine(1, '(1)', 'Der AN [Bau] erhält <b>12.500,00&nbsp;€</b> zzgl. 19&nbsp;% USt.*')}
    ${wordLine(2, 'a)', '30&nbsp;% bei Beginn, 10<sup>2</sup> m<sup>2</sup>')}${wordLine(2, 'b)', 'Rest_betrag')}
    <p class=MsoNormal>Danach gilt:</p>${wordLine(1, '(2)', 'Fristen s. Ziff. 4.2')}${wordLine(2, '2.1', 'Abnahme')}`,
    `# § 3 Vergütung
1. Der AN [Bau] erhält **12.500,00 €** zzgl. 19 % USt.*
1. 30 % bei Beginn, 10² m²
2. Rest_betrag
Danach gilt:
2. Fristen s. Ziff. 4.2
2.1 Abnahme`,
  ],
  'a Chinese contract of Word': [
    `${wordLine(1, '三、', '付款：￥12,500.00元')}${wordLine(2, '（1）', '签约后5~7日内支付30%')}${wordLine(2, '（2）', '余款*')}`,
    '3. 付款：￥12,500.00元\n1. 签约后5~7日内支付30%\n2. 余款*',
  ],
  'cells of a spreadsheet': [
    `<table><col width=31><caption>Budget</caption><tr><td>Item | No.</td><td>Cost</td></tr>
    <tr><td>C:\\new_file</td><td>-1.250,50&nbsp;€</td></tr><tr><td></td><td>=A1*B1*2</td></tr></table>`,
    'Budget\nItem | No.\nCost\nC:\\new_file\n-1.250,50 €\n=A1*B1*2',
  ],
  'a mail': [
    `<div>Hi Anna <img src="https://mail.example/1.png" alt="👋">,</div><div><br></div><div>see <a href="https://a.example/b_c">the plan</a>.</div>
    <ol start="3"><li><h4>Third</h4><div>text</div></li><li>5 * 6 = 30</li></ol>`,
    'Hi Anna 👋,\nsee the plan.\n3. Third\ntext\n4. 5 * 6 = 30',
  ],
}

test.each(Object.entries(CLIPBOARDS))('%s arrives word by word, also as Markdown', async (_name, forms) => {
  const [html, expected] = forms
  const shown = (memo: Editor) => shownIn(memo).replaceAll('\u00a0', ' ').replace(/\n+/g, '\n')
  const memo = openMemo()
  pasteInto(memo, { 'text/html': html, 'text/plain': 'text' })
  expect.soft(shown(memo)).toBe(expected)
  const markdown = await copyAsMarkdown(memo)
  const copy = openMemo()
  pasteInto(copy, { 'text/plain': markdown })
  expect.soft(shown(copy), markdown).toBe(expected)
})

/** The text of each paragraph, and the type of any other block. */
const linesOf = ({ state }: Editor) =>
  state.doc.children.map(({ type, textContent }) => (type.name === 'paragraph' ? textContent : type.name))

async function copyAsMarkdown(memo: Editor): Promise<string> {
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  memo.commands.selectAll()
  runAction(memo, 'copyMarkdown')
  // The selection ends when everything has been copied.
  await expect.poll(() => memo.state.selection.empty).toBe(true)
  return write.mock.lastCall![0]
}

const MARKS: Readonly<Record<string, string>> = { bold: '**', italic: '*', code: '`' }

/** The lines of a memo, with signs for what they look like. */
function shownIn({ state }: Editor): string {
  let shown = ''
  state.doc.descendants((node, _position, parent, index) => {
    const { name } = node.type
    const isFirstInItem = parent?.type.name === 'listItem' && index === 0
    if (name === 'hardBreak' || (node.isTextblock && !isFirstInItem)) shown += '\n'
    if (name === 'heading') shown += '# '
    if (name === 'listItem') shown += parent!.attrs.start ? `\n${parent!.attrs.start + index}. ` : '\n- '
    const signs = node.marks.map(({ type }) => MARKS[type.name] ?? '').join('')
    shown += signs + (node.text ?? '') + signs
  })
  return shown.trim()
}
