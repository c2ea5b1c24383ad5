import { DOMSerializer, type Node, type Schema } from '@tiptap/pm/model'

/** Writes copied pictures, films and diagrams with their captions as text: other programs don't read our attributes. */
export function captionsInCopies(schema: Schema): DOMSerializer {
  const nodes = DOMSerializer.nodesFromSchema(schema)
  for (const [name, draw] of Object.entries(nodes))
    nodes[name] = (node: Node) =>
      node.attrs.desc ? ['figure', draw(node), ['figcaption', node.attrs.desc]] : draw(node)
  return new DOMSerializer(nodes, DOMSerializer.marksFromSchema(schema))
}
