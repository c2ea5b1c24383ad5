import { block, heading, type Sample } from '../../editing/content/sample.ts'

const src = `flowchart LR
  A[Bell rings] --> B{Is the host<br>in the office?}
  B -->|yes| C[Host opens the door]
  B -->|no| D[Desk calls the host]
  C & D --> E([Long table])`

export const diagrams: Sample = {
  content: [
    heading(2, 'Diagrams'),
    block('codeDiagram', [], {
      src,
      languageType: 'mermaid',
      lastEditTime: 1_760_000_000_000,
      desc: 'How a visitor gets in',
    }),
  ],
  nodes: { codeDiagram: { markdown: '```mermaid\nflowchart LR' } },
}
