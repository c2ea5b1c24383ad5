import type { Nodes, Root } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { mathFromMarkdown } from 'mdast-util-math'
import { gfm } from 'micromark-extension-gfm'
import type { Construct, TokenizeContext } from 'micromark-util-types'
import { DATABASE_MARKER } from '../../../grid/ui/block/gridTableMarkdown.ts'
import { highlightFromMarkdown, highlightSequence, highlightSyntax } from './highlightSyntax.ts'
import { mathSyntax } from './mathSyntax.ts'
import { realLinks } from './realLinks.ts'
import { spanSigns } from './spanSigns.ts'

const TILDE = 126
const EQUALS = 61

// Single tildes stand between times.
const github = gfm({ singleTilde: false })
const [strikethrough] = github.text![TILDE] as Construct[]
const otherSigns = { [TILDE]: strikethrough, [EQUALS]: highlightSequence }

/** Finding an address takes a look back at the whole paragraph, up to an open bracket: in JSON, at all before it. */
const MOST_ADDRESSES = 2000
const addressesIn = new WeakMap<TokenizeContext, number>()

// mdast-util-gfm looks for addresses again in what has become text, and finds those that are left out here.
github.text = Object.fromEntries(
  Object.entries(github.text!).map(([code, constructs]) => [
    code,
    [constructs!].flat().flatMap(construct => {
      if (construct.name === 'emailAutolink') return []
      return /^(www|protocol)Autolink$/.test(construct.name ?? '') ? [withLimit(construct)] : [construct]
    }),
  ]),
)

function withLimit(construct: Construct): Construct {
  return {
    ...construct,
    tokenize(effects, ok, nok) {
      const count = (addressesIn.get(this) ?? 0) + 1
      addressesIn.set(this, count)
      return count > MOST_ADDRESSES ? nok : construct.tokenize.call(this, effects, ok, nok)
    },
  }
}

/** The mdast tree of Markdown with tables, tasks, formulas and highlighted text. */
export function parseMarkdown(text: string): Root {
  return fromMarkdown(text, {
    extensions: [github, mathSyntax(), highlightSyntax, spanSigns(text, otherSigns), realLinks(text)],
    mdastExtensions: [gfmFromMarkdown(), mathFromMarkdown(), highlightFromMarkdown],
  })
}

/**
 * Whether a text has been written as Markdown. What any other text may hold by chance is no sign of that: line breaks,
 * addresses, tags, indented lines, template literals, and a variable before another: `$a$b`.
 */
export function isMarkdown(text: string, node: Nodes): boolean {
  // mdast-util-gfm finds bare addresses later, and leaves them and the text around them without a position.
  if (!node.position) return false
  const start = node.position.start.offset!
  const end = node.position.end.offset!
  switch (node.type) {
    case 'text':
    case 'break':
    case 'definition':
      return false
    case 'html':
      return DATABASE_MARKER.test(node.value.trim()) || node.value === '</u>'
    case 'code':
      return /[`~]/.test(text[start])
    case 'link':
      return /[[<]/.test(text[start])
    case 'inlineCode':
      return !node.value.includes('${')
    case 'inlineMath':
      return !/\w/.test(text[end] ?? '') || /^[_^\\]/.test(node.value)
    case 'root':
    case 'paragraph':
      return node.children.some(child => isMarkdown(text, child))
    default:
      return true
  }
}
