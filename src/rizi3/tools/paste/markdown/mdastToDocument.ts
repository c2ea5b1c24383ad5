import type { Node, NodeType, Schema } from '@tiptap/pm/model'
import type { Definition, FootnoteDefinition, List, Nodes, PhrasingContent, Root, Table } from 'mdast'
import { languageOf } from '../../../blocks/code/languages.ts'
import type { ReadBlock } from '../../../editing/content/markdownBlock.ts'
import { registeredFeatures } from '../../../editing/features.ts'
import { TABLE_MAX_COLUMNS, TABLE_MAX_ROWS } from '../../../tables/model/limits.ts'
import { mdastInlineToNodes, textLines } from './mdastInlineToNodes.ts'

/** As many as a table can grow to by hand, for all tables together. A list of many rows is still one. */
const MOST_CELLS = TABLE_MAX_ROWS * TABLE_MAX_COLUMNS

/**
 * The blocks of a memo for the mdast tree of `text`: text, lists and tables, and what `readMarkdown` of the features knows.
 * What an editor has no block for becomes text there.
 */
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
  const plain = (value: string) => paragraphs(textLines(value, schema), schema)
  const written = ({ position }: Nodes) => text.slice(position!.start.offset, position!.end.offset)

  function blocks(children: readonly Nodes[]): Node[] {
    const converted: Node[] = []
    for (let index = 0; index < children.length; index++) {
      const own = readByFeature(children, index)
      converted.push(...(own ? [own.node] : toBlocks(children[index])))
      index += own?.consumed ?? 0
    }
    return converted
  }

  function readByFeature(children: readonly Nodes[], index: number): ReadBlock | null {
    const node = children[index]
    const following = children.slice(index + 1, index + 3)
    for (const { readMarkdown } of registeredFeatures()) {
      const block = readMarkdown?.({ node, following, source: written(node), schema })
      if (block) return block
    }
    return null
  }

  function toBlocks(node: Nodes): Node[] {
    switch (node.type) {
      case 'paragraph':
        return paragraphs(inline(node.children), schema)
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

  function code(value: string, word: string): Node[] {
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
      // An item begins with a line of text. Before a heading or a picture there would be an empty one.
      if (content[0]?.type === nodes.heading) content[0] = nodes.paragraph.create(null, content[0].content)
      if (content[0]?.type === nodes.image && content[1]?.isTextblock) content.splice(1, 0, content.shift()!)
      return wrap(isTasks ? nodes.taskItem : nodes.listItem, content, { checked: item.checked === true })
    })
    if (isTasks) return wrap(nodes.taskList, items)
    return wrap(ordered ? nodes.orderedList : nodes.bulletList, items, { start: start ?? 1 })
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

  return blocks(root.children)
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
