import { getOrAdd } from '../../../../common/getOrAdd.ts'

/** One pattern for a whole language. Each group has its class; group 0 has none. */
interface Tokenizer {
  pattern: RegExp
  classes: readonly (string | undefined)[]
}

const STRING = '"(?:[^"\\\\\\n]|\\\\.)*"'
const OPERATORS = ['[-]{1,2}>{1,2}', '<[-]{1,2}', '<\\|[-]{1,2}', '[-]{1,2}\\|>', '\\.{2,}>?', '[*o][-]{1,2}']

const MERMAID_TYPES =
  'architecture-beta block-beta block C4Component C4Container C4Context C4Deployment C4Dynamic classDiagram-v2 classDiagram erDiagram flowchart gantt gitGraph graph journey kanban mindmap packet-beta packet pie quadrantChart radar-beta requirementDiagram sankey-beta sequenceDiagram stateDiagram-v2 stateDiagram timeline treemap-beta xychart-beta zenuml'

const MERMAID_KEYWORDS =
  'accDescr accTitle activate actor alt and as autonumber axis bar boundary box branch break callback checkout cherry-pick class classDef click commit create critical dateFormat deactivate default destroy direction else end excludes fork href join left line link linkStyle loop merge namespace note Note of opt option over par participant rect right section showData state style subgraph title TB TD BT LR RL x-axis y-axis'

const PLANTUML_KEYWORDS =
  'abstract actor agent archimate artifact boundary card class cloud component control database entity enum file folder frame interface node object package participant queue rectangle stack state storage usecase activate again also alt as autonumber bottom box break caption center create critical deactivate destroy down else elseif end endif endwhile footbox footer fork group header hide hnote if is kill left legend link loop namespace newpage note of on opt order over page par partition ref repeat return right rnote rotate show skin skinparam start stop title top up while'

const words = (list: string) => `\\b(?:${list.split(' ').join('|')})\\b`

const GRAMMARS: Readonly<Record<string, readonly (readonly [token: string, pattern: string])[]>> = {
  mermaid: [
    ['comment', '%%[^\\n]*'],
    ['string', STRING],
    ['label', '\\[[^\\]\\n]*\\]|\\{[^}\\n]*\\}|\\|[^|\\n]*\\||\\([^)\\n]*\\)'],
    ['operator', [...OPERATORS, '={2,}>?', '-\\.->'].join('|')],
    ['color', '#[\\da-fA-F]{3,8}\\b|#\\w+'],
    ['number', '\\b\\d+(?:[.-]\\d+)*[a-z]*\\b'],
    ['type', words(MERMAID_TYPES)],
    ['keyword', words(MERMAID_KEYWORDS)],
  ],
  plantuml: [
    ['comment', "/'[\\s\\S]*?'/|'[^\\n]*"],
    ['string', STRING],
    ['identifier', ':[^\\n]*'],
    ['keyword', '[@!]\\w+'],
    ['operator', OPERATORS.join('|')],
    ['color', '#[\\da-fA-F]{3,8}'],
    ['number', '\\b\\d+(?:\\.\\d+)?\\b'],
    ['keyword', `\\btop to bottom direction\\b|${words(PLANTUML_KEYWORDS)}`],
    ['identifier', '[A-Za-z_]\\w*'],
    ['invalid', '[\\u4e00-\\u9fff]+'],
  ],
}

const tokenizers = new Map<string, Tokenizer>()

export function getDiagramTokenizer(language: string): Tokenizer {
  const name = Object.hasOwn(GRAMMARS, language) ? language : 'plantuml'
  return getOrAdd(tokenizers, name, () => ({
    pattern: new RegExp(GRAMMARS[name].map(([, pattern]) => `(${pattern})`).join('|'), 'g'),
    classes: [undefined, ...GRAMMARS[name].map(([token]) => `tok-${token}`)],
  }))
}

/** The source as HTML with its tokens marked. */
export function highlightDiagramSource(text: string, language: string): string {
  const { pattern, classes } = getDiagramTokenizer(language)
  let html = ''
  let end = 0
  for (const match of text.matchAll(pattern)) {
    const group = match.findIndex((value, at) => at > 0 && value !== undefined)
    html += escapeHtml(text.slice(end, match.index))
    html += `<span class="${classes[group]}">${escapeHtml(match[0])}</span>`
    end = match.index + match[0].length
  }
  return html + escapeHtml(text.slice(end))
}

const ESCAPES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' }
const escapeHtml = (text: string) => text.replace(/[&<>]/g, sign => ESCAPES[sign])
