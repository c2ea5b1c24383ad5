import type { JSONContent } from '@tiptap/core'
import { Fragment, type Node, type Schema } from '@tiptap/pm/model'

/**
 * What the schema can hold of a document. Tiptap shows nothing at all of one with a single type of a newer build, and a
 * saved version may be invalid as well, when two people had each deleted half of a block.
 */
export function knownContent(json: JSONContent, schema: Schema): JSONContent {
  return knownNode(json, schema)?.toJSON() ?? json
}

function knownNode({ type = '', attrs, text, content = [], marks = [] }: JSONContent, schema: Schema) {
  const knownMarks = marks.flatMap(mark => schema.marks[mark.type]?.create(mark.attrs) ?? [])
  if (type === 'text') return schema.text(text!, knownMarks)
  const nodeType = schema.nodes[type]
  if (!nodeType) return null
  const children = content.flatMap((child): Node | never[] => {
    const node = knownNode(child, schema)
    return node?.mark(nodeType.allowedMarks(node.marks)) ?? []
  })
  return nodeType.createAndFill(attrs, Fragment.from(children), knownMarks)
}
