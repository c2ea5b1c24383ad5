import { block, type Sample } from '../../editing/content/sample.ts'

export const subpageIndex: Sample = {
  content: [block('subpageIndex', [], { maxDepth: 2 })],
  nodes: { subpageIndex: { markdown: '[Subpage index]' } },
}
