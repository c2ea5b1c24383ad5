import { block, type ContentNode, heading, paragraph, type Sample, text } from '../editing/content/sample.ts'

const items = (...lines: string[]) => lines.map(line => block('listItem', [paragraph(line)]))
const task = (checked: boolean, line: string) => block('taskItem', [paragraph(line)], { checked })
const marked = (written: string, type: string, attrs?: ContentNode['attrs']): ContentNode => ({
  type: 'text',
  text: written,
  marks: [{ type, attrs }],
})

/** The text and the basic blocks of a memo. */
export const basics: Sample = {
  content: [
    heading(1, 'Welcome'),
    paragraph(
      'This memo shows every block and mark. Write in it: everything is ',
      text('saved at once', 'bold'),
      ', and whoever else has it open sees it as you type.',
    ),
    heading(2, 'Text'),
    paragraph(
      text('Bold', 'bold'),
      ', ',
      text('italic', 'italic'),
      ', ',
      text('underlined', 'underline'),
      ', ',
      text('struck through', 'strike'),
      ', ',
      text('all of them', 'bold', 'italic', 'underline', 'strike'),
      ', ',
      text('code', 'code'),
      ', ',
      marked('coloured', 'textStyle', { color: '#d1433f' }),
      ', ',
      marked('highlighted', 'highlight', { color: '#fdecc8' }),
      ' and ',
      marked('a link', 'link', { href: 'https://www.example.com/' }),
      '.',
    ),
    paragraph(
      '请在这里随便写点什么。　ここに何か書いてみてください。',
      block('hardBreak'),
      'A new line, the same paragraph.',
    ),
    block('paragraph', ['In the middle'], { textAlign: 'center' }),
    block('paragraph', ['Indented twice'], { indent: 2 }),
    heading(3, 'Lists'),
    block('bulletList', [
      ...items('Apples'),
      block('listItem', [paragraph('Pears'), block('bulletList', items('Green ones'))]),
    ]),
    block('orderedList', [
      ...items('First'),
      block('listItem', [paragraph('Second'), block('orderedList', items('Nested', 'Nested too'))]),
    ]),
    block('taskList', [task(true, 'Open the sample memo'), task(false, 'Open it as a second person')]),
    heading(4, 'Other blocks'),
    block('blockquote', [paragraph('What somebody said')]),
    block('codeBlock', ['const answer = 42\nconsole.log(answer)'], { language: 'javascript' }),
    block('horizontalRule'),
  ],
  nodes: {
    paragraph: { markdown: '**saved at once**' },
    heading: { markdown: '# Welcome' },
    hardBreak: { markdown: 'A new line, the same paragraph.' },
    bulletList: { markdown: '- Pears\n' },
    listItem: { markdown: '  - Green ones' },
    orderedList: { markdown: '2. Second' },
    taskList: { markdown: '- [x] Open the sample memo' },
    taskItem: { markdown: '- [ ] Open it as a second person' },
    blockquote: { markdown: '> What somebody said' },
    codeBlock: { markdown: '```javascript\nconst answer = 42' },
    horizontalRule: { markdown: '---' },
  },
}
