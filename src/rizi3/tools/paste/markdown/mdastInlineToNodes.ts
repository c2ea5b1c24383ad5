import type { Mark, Node, Schema } from '@tiptap/pm/model'
import type { Definition, Parent, PhrasingContent } from 'mdast'
import { linkTypeOf } from '../../../editing/links/linkType.ts'
import { fullAddressTarget } from '../../../editing/links/openLink.ts'

declare module 'mdast' {
  interface Highlight extends Parent {
    type: 'highlight'
    children: PhrasingContent[]
  }
  interface RootContentMap {
    highlight: Highlight
  }
  interface PhrasingContentMap {
    highlight: Highlight
  }
}

interface InlineContext {
  schema: Schema
  /** What reference links lead to, by identifier. */
  definitions: ReadonlyMap<string, Definition>
  /** Headings and cells take no blocks: a picture becomes a link to it there. */
  isTextOnly?: boolean
}

const MARKS = { highlight: 'highlight', strong: 'bold', emphasis: 'italic', delete: 'strike' } as const

/** The text of an mdast node with its marks. Pictures come as blocks among it. */
export function mdastInlineToNodes(
  children: readonly PhrasingContent[],
  context: InlineContext,
  outerMarks: readonly Mark[] = [],
): Node[] {
  const { schema, definitions, isTextOnly } = context
  const { katex, image } = schema.nodes
  const { underline, code, link } = schema.marks
  let marks = outerMarks

  const text = (value: string) => textLines(value, schema, marks)
  const within = (parent: { children: PhrasingContent[] }, mark?: Mark) =>
    mdastInlineToNodes(parent.children, context, mark ? mark.addToSet(marks) : marks)
  const linkTo = (href = '') =>
    fullAddressTarget(href) ? link?.create({ href, linkType: linkTypeOf(href) }) : undefined

  function picture(src = '', alt?: string | null, title?: string | null): Node[] {
    const words = alt || title || src
    const isLink = marks.some(({ type }) => type === link)
    const address = linkTo(src)
    const isBlock = image && !isTextOnly
    if (isBlock)
      return [image.create({ src, alt: alt ?? '', title: title ?? '' }), ...(isLink ? text(words) : [])]
    if (isLink) return [...text(`${words} `), ...textLines(src, schema, address ? [address] : [])]
    return textLines(words, schema, address ? address.addToSet(marks) : marks)
  }

  function convert(node: PhrasingContent): Node[] {
    switch (node.type) {
      case 'break':
        return text('\n')
      case 'highlight':
      case 'strong':
      case 'emphasis':
      case 'delete':
        return within(node, schema.marks[MARKS[node.type]]?.create())
      case 'link':
        return within(node, linkTo(node.url))
      case 'linkReference':
        return within(node, linkTo(definitions.get(node.identifier)?.url))
      case 'image':
        return picture(node.url, node.alt, node.title)
      case 'imageReference': {
        const { url, title } = definitions.get(node.identifier) ?? {}
        return picture(url, node.alt, title)
      }
      case 'footnoteReference':
        return text(`[^${node.label ?? node.identifier}]`)
      case 'inlineMath': {
        const formula = node.value.trim()
        return katex ? [katex.create({ text: formula }, null, marks)] : text(`$${formula}$`)
      }
      case 'inlineCode': {
        // Code and links exclude each other: the address is worth more than the look.
        const isLink = marks.some(({ type }) => type === link)
        return textLines(node.value, schema, code && !isLink ? code.create().addToSet(marks) : marks)
      }
      case 'html': {
        const tag = node.value
        if (/^<br\s*\/?>$/i.test(tag)) return text('\n')
        // The memo's own Markdown has underlined text between these tags. In code, `Set<U>` is a type.
        if (underline && tag === '<u>') marks = underline.create().addToSet(marks)
        else if (underline && tag === '</u>') marks = underline.removeFromSet(marks)
        else return text(tag)
        return []
      }
      default:
        return text(node.value)
    }
  }

  return children.flatMap(convert)
}

/** Text with a hard break between its lines. */
export function textLines(value: string, schema: Schema, marks: readonly Mark[] = []): Node[] {
  return value.split(/(\n)/).flatMap(line => {
    if (line === '\n') return [schema.nodes.hardBreak?.create() ?? schema.text(line)]
    return line ? [schema.text(line, marks)] : []
  })
}
