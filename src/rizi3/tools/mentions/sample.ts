import { block, paragraph, type Sample } from '../../editing/content/sample.ts'

export const mentions: Sample = {
  content: [
    paragraph(
      'Type "@" to name somebody, also by pinyin: ',
      block('mention', [], { id: 'mei', label: '陈美玲' }),
      ' holds the lease.',
    ),
  ],
  nodes: { mention: { markdown: '@陈美玲' } },
}
