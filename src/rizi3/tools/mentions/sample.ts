import { block, paragraph, type Sample } from '../../editing/content/sample.ts'

export const mentions: Sample = {
  content: [
    paragraph(
      'Type "@" to name somebody, also by pinyin: ',
      block('mention', [], { id: '4641603982383516983', label: '陈美玲' }),
      ' holds the lease.',
    ),
  ],
  nodes: { mention: { markdown: '@陈美玲' } },
}
