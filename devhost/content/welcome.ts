import type { ContentNode } from '../services/collaboration/content.ts'

const text = (written: string, ...marks: string[]): ContentNode => ({
  type: 'text',
  text: written,
  marks: marks.map(type => ({ type })),
})
const paragraph = (...content: ContentNode[]): ContentNode => ({ type: 'paragraph', content })
const heading = (level: number, written: string): ContentNode => ({
  type: 'heading',
  attrs: { level },
  content: [text(written)],
})
const list = (...items: ContentNode[]): ContentNode => ({
  type: 'bulletList',
  content: items.map(item => ({ type: 'listItem', content: [item] })),
})

/** What somebody who opens the host for the first time finds in the memo. */
export const welcome: readonly ContentNode[] = [
  heading(1, 'Welcome'),
  paragraph(
    text('This is a memo, the way the workplace app shows it. Write in it: everything is '),
    text('kept at once', 'bold'),
    text(', and whoever else has it open sees it as you type.'),
  ),
  heading(2, 'Things to try'),
  list(
    paragraph(text('Choose a second name in the panel of the host, and write as two people side by side.')),
    paragraph(text('Take the link down there, go on writing, and bring it back.')),
    paragraph(text('Open the same memo in the iPhone app, or in another language.')),
  ),
  paragraph(text('请在这里随便写点什么。　ここに何か書いてみてください。')),
]
