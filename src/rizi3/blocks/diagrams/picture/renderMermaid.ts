import mermaid from 'mermaid'
import { sanitizeDiagramSvg } from './sanitizeDiagramSvg.ts'

const TEXT = '#1f2329'

/** Old web views lack the CSS function by which Mermaid would choose these colors itself. */
const LABELS = [
  'nodeTextColor',
  'flowchartEdgeLabelColor',
  'classEdgeLabelColor',
  'stateEdgeLabelColor',
  'erRowOddTextColor',
  'erEdgeLabelColor',
  'requirementEdgeLabelColor',
  'c4EdgeLabelColor',
  ...Array.from({ length: 12 }, (_, at) => `cScaleLeafLabel${at}`),
]
const ON_DARK = Array.from({ length: 12 }, (_, at) => `kanbanColumnLabel${at}`)

// One picture serves the card, the viewer, downloads and exports: its colors are for white paper in both themes.
mermaid.initialize({
  startOnLoad: false,
  theme: 'neutral',
  themeVariables: {
    ...Object.fromEntries(LABELS.map(name => [name, TEXT])),
    ...Object.fromEntries(ON_DARK.map(name => [name, '#ffffff'])),
    mainBkg: '#f4f5f7',
    nodeBorder: '#8b909a',
    lineColor: '#646a73',
    edgeLabelBackground: '#ffffff',
    sectionBkgColor: '#eceef1',
    noteBkgColor: '#fff6da',
    noteBorderColor: '#dcc27c',
    noteTextColor: TEXT,
    strokeWidth: '1px',
    radius: '5px',
    dropShadow: 'none',
  },
})

let count = 0

/** Draws a source. Rejects with what is wrong in it. */
export async function renderMermaid(source: string): Promise<string> {
  count += 1
  const { svg } = await mermaid.render(`mermaid-${count}`, source)
  const clean = sanitizeDiagramSvg(svg)
  if (!clean) throw new Error('Diagram render returned non-SVG output')
  return clean
}
