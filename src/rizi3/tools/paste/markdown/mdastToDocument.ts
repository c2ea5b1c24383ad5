import type { Node, NodeType, Schema } from '@tiptap/pm/model'
import type { Definition, FootnoteDefinition, List, Nodes, PhrasingContent, Root, Table } from 'mdast'
import { languageOf } from '../../../blocks/code/languages.ts'
import { diagramLanguageOf } from '../../../blocks/diagrams/source/diagramLanguages.ts'
import { DATABASE_MARKER } from '../../../grid/ui/block/gridTableMarkdown.ts'
import { TABLE_MAX_COLUMNS, TABLE_MAX_ROWS } from '../../../tables/model/limits.ts'
import { mdastInlineToNodes, textLines } from './mdastInlineToNodes.ts'

/** As many as a table can grow to by hand, for all tables together. A list of many rows is still one. */
const MOST_CELLS = TABLE_MAX_ROWS * TABLE_MAX_COLUMNS

/** The blocks of a memo for the mdast tree of `text`. What an editor has no block for becomes text there. */
export function mdastToDocument(root: Root, text: string, schema: Schema): Node[] {
  const { nodes } = schema
  const definitions = new Map<string, Definition>()
  const referred = new Set<string>()
  let cellCount = 0
  visit(root, node => {
    if (node.type === 'definition' && !definitions.has(node.identifier))
      definitions.set(node.identifier, node)
    if (node.type === 'linkReference' || node.type === 'imageReference') referred.add(node.identifier)
  })

  const inline = (children: PhrasingContent[], isTextOnly = false) =>
    mdastInlineToNodes(children, { schema, definitions, isTextOnly })
  const blocks = (children: readonly Nodes[]) => children.flatMap(toBlocks)
  const plain = (value: string) => paragraphs(textLines(value, schema), schema)
  const written = ({ position }: Nodes) => text.slice(position!.start.offset, position!.end.offset)

  function toBlocks(node: Nodes): Node[] {
    switch (node.type) {
      case 'paragraph':
        return memoLink(node.children) ?? paragraphs(inline(node.children), schema)
      case 'heading':
        return [(nodes.heading ?? nodes.paragraph).create({ level: node.depth }, inline(node.children, true))]
      case 'blockquote':
        return wrap(nodes.blockquote, blocks(node.children))
      case 'code':
        return code(node.value, node.lang ?? '')
      case 'list':
        return node.ordered ? orderedLists(node) : list(node)
      case 'thematicBreak':
        return nodes.horizontalRule ? [nodes.horizontalRule.create()] : []
      case 'math':
        return displayFormula(node.value.trim(), written(node))
      case 'table':
        return table(node)
      case 'definition':
        return referred.has(node.identifier) ? [] : plain(written(node))
      case 'footnoteDefinition':
        return footnote(node)
      case 'html':
        return plain(node.value)
      default:
        return 'children' in node ? blocks(node.children) : plain(written(node))
    }
  }

  /** The card of another memo is a line with a link alone, whose address only the memo knows. */
  function memoLink([link, ...others]: PhrasingContent[]): Node[] | null {
    const [, id] = (link?.type === 'link' && /^memo:\/\/([^/?#]+)$/.exec(link.url)) || []
    if (!id || others.length || !nodes.memoLinkBlot) return null
    return [nodes.memoLinkBlot.create({ memoId: decoded(id), title: textOf(link) })]
  }

  function code(value: string, word: string): Node[] {
    const languageType = diagramLanguageOf(word)
    if (languageType && nodes.codeDiagram && value.trim())
      return [nodes.codeDiagram.create({ src: value, languageType, lastEditTime: 0 })]
    if (!nodes.codeBlock) return plain(value)
    const language = word && languageOf(word)
    return [nodes.codeBlock.create({ language }, value ? schema.text(value) : null)]
  }

  /** Numbers that leave some out, as those of quoted clauses do, stay what they are: a new list begins there. */
  function orderedLists(node: List): Node[] {
    const numbers = node.children.map(item => Number.parseInt(written(item), 10))
    const isCounted = numbers.some(number => number !== numbers[0])
    const starts = numbers.flatMap((number, at) =>
      at === 0 || (isCounted && number !== numbers[at - 1] + 1) ? [at] : [],
    )
    return starts.flatMap((from, at) =>
      list({ ...node, start: numbers[from], children: node.children.slice(from, starts[at + 1]) }),
    )
  }

  function list({ children, ordered, start }: List): Node[] {
    const isTasks = nodes.taskList && children.some(({ checked }) => typeof checked === 'boolean')
    const items = children.flatMap(item => {
      const content = blocks(item.children)
      // An item begins with a line of text. Before a heading there would be an empty one.
      if (content[0]?.type === nodes.heading) content[0] = nodes.paragraph.create(null, content[0].content)
      return wrap(isTasks ? nodes.taskItem : nodes.listItem, content, { checked: item.checked === true })
    })
    if (isTasks) return wrap(nodes.taskList, items)
    return wrap(ordered ? nodes.orderedList : nodes.bulletList, items, { start: start ?? 1 })
  }

  /** Dollar signs that nothing closes would make a formula of all that follows. */
  function displayFormula(formula: string, source: string): Node[] {
    if (!formula || !/\n[ >\t]*\$\$+\s*$/.test(source)) return plain(source)
    if (nodes.katexBlock) return [nodes.katexBlock.create({ text: formula })]
    return nodes.katex ? [nodes.paragraph.create(null, nodes.katex.create({ text: formula }))] : plain(source)
  }

  function table(node: Table): Node[] {
    // Markdown has no table without a head: an empty one stands for none.
    const [head, ...body] = node.children
    const hasHead = !body.length || head.children.some(({ children }) => children.length)
    const rows = hasHead ? node.children : body
    const width = Math.max(...rows.map(row => row.children.length))
    // Short rows are filled up: a few letters would make thousands of cells.
    if (cellCount + rows.length * width > MOST_CELLS) return plain(written(node))
    cellCount += rows.length * width
    const lines = rows.map(row =>
      Array.from({ length: width }, (_, column) =>
        nodes.paragraph.create(null, inline(row.children[column]?.children ?? [], true)),
      ),
    )
    if (!nodes.table) return lines.flat().filter(({ childCount }) => childCount)
    const cellIn = (row: number) => (row || !hasHead ? nodes.tableCell : nodes.tableHeader)
    const toRow = (cells: Node[], row: number) =>
      nodes.tableRow.create(
        null,
        cells.map(content => cellIn(row).create(null, content)),
      )
    return [nodes.table.create(null, lines.map(toRow))]
  }

  function footnote({ label, identifier, children }: FootnoteDefinition): Node[] {
    const mark = schema.text(`[^${label ?? identifier}]: `)
    const [first, ...others] = blocks(children)
    if (first?.type === nodes.paragraph) return [first.copy(first.content.addToStart(mark)), ...others]
    return [nodes.paragraph.create(null, mark), ...(first ? [first] : []), ...others]
  }

  const { children } = root
  const converted: Node[] = []
  for (let index = 0; index < children.length; index++) {
    const database = convertDatabaseMarker(children, index, schema)
    converted.push(...(database ? [database.node] : toBlocks(children[index])))
    index += database?.consumed ?? 0
  }
  return converted
}

/** A database, and how many of the following children only describe it to other programs. */
export function convertDatabaseMarker(
  children: readonly Nodes[],
  index: number,
  { nodes }: Schema,
): { node: Node; consumed: number } | null {
  const marker = children[index]
  const [, id] = (marker.type === 'html' && DATABASE_MARKER.exec(marker.value.trim())) || []
  if (!id || !nodes.gridTable) return null
  const node = nodes.gridTable.create({ tableId: decoded(id) })
  const [next, afterNext] = children.slice(index + 1, index + 3)
  if (next?.type === 'paragraph' && textOf(next).startsWith('📊'))
    return { node, consumed: afterNext?.type === 'table' ? 2 : 1 }
  return { node, consumed: next?.type === 'blockquote' && textOf(next).includes(' · ') ? 1 : 0 }
}

function decoded(id: string): string {
  try {
    return decodeURIComponent(id)
  } catch {
    return id
  }
}

function textOf(node: Nodes): string {
  if ('value' in node) return node.value
  return 'children' in node ? node.children.map(textOf).join('') : ''
}

function visit(node: Nodes, look: (node: Nodes) => void) {
  look(node)
  if ('children' in node) for (const child of node.children) visit(child, look)
}

/** The content in a container, or alone where there is no such container or the content doesn't fit. */
function wrap(type: NodeType | undefined, content: Node[], attrs?: Record<string, unknown>): Node[] {
  const container = type?.createAndFill(attrs, content)
  return container ? [container] : content
}

/** Text in paragraphs. The blocks among it, which are pictures, stand between them. */
function paragraphs(content: readonly Node[], { nodes }: Schema): Node[] {
  if (content.every(({ isInline }) => isInline)) return [nodes.paragraph.create(null, content)]
  const blocks: Node[] = []
  let line: Node[] = []
  const isBlank = (node?: Node) => node?.type.name === 'hardBreak' || node?.text?.trim() === ''
  const endLine = () => {
    while (isBlank(line[0])) line.shift()
    while (isBlank(line.at(-1))) line.pop()
    if (line.length) blocks.push(nodes.paragraph.create(null, line))
    line = []
  }
  for (const node of content) {
    if (node.isInline) line.push(node)
    else {
      endLine()
      blocks.push(node)
    }
  }
  endLine()
  return blocks
}
