import { block, heading, type Sample } from '../../editing/content/sample.ts'

export const formulas: Sample = {
  content: [
    heading(2, 'Formulas'),
    block('paragraph', [
      'A desk needs ',
      block('katex', [], { text: '7.5\\,\\mathrm{m}^2' }),
      ' of floor, so there is room for ',
      block('katex', [], { text: '\\frac{1}{' }),
      ' a broken one, too.',
    ]),
    block('katexBlock', [], {
      text: 'n = \\left\\lfloor \\frac{A - A_\\text{paths}}{7.5\\,\\mathrm{m}^2} \\right\\rfloor = 24',
    }),
  ],
  nodes: {
    katex: { markdown: '$7.5\\,\\mathrm{m}^2$' },
    katexBlock: { markdown: '$$\nn = ' },
  },
}
