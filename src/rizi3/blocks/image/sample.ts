import { block, heading, type Sample } from '../../editing/content/sample.ts'

export const images: Sample = {
  content: [
    heading(2, 'Pictures'),
    block('image', [], {
      src: '/files/picture/1200x500/The canal.svg',
      alt: 'The canal',
      width: 560,
      align: 'center',
      desc: 'The canal at half past five, seen from the long table',
    }),
  ],
  nodes: { image: { markdown: '![The canal]' } },
}
