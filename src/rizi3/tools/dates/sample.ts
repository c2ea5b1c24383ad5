import { block, paragraph, type Sample } from '../../editing/content/sample.ts'

export const dates: Sample = {
  content: [
    paragraph(
      'A date in the text opens a calendar: ',
      // Of a past year: the present one isn't written.
      block('date', [], { id: 'sample-date', timestamp: String(Date.UTC(2021, 0, 15, 10)) }),
      ' was a Friday.',
    ),
  ],
  nodes: { date: { markdown: '2021' } },
}
