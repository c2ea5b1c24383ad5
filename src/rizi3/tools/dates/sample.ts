import { block, paragraph, type Sample } from '../../editing/content/sample.ts'

export const dates: Sample = {
  content: [
    paragraph(
      'A date in the text opens a calendar: ',
      block('date', [], { id: 'sample-date', timestamp: String(Date.UTC(2027, 0, 15, 10)) }),
      ' is a Friday.',
    ),
  ],
  nodes: { date: { markdown: '2027' } },
}
