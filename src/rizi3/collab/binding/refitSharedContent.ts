import { type Attrs, Fragment, type Node, type NodeType, type Schema } from '@tiptap/pm/model'
import * as Y from 'yjs'
import { markName } from './markName.ts'
import { writeAsEveryone } from './writeAsEveryone.ts'

/**
 * Makes the Y.XmlFragment fit the schema again after concurrent edits: two users who each delete half of a table cell leave
 * it empty, which ProseMirror can't build. Elements get the content that they require; an emptied table is removed.
 */
export function refitSharedContent(content: Y.XmlFragment, schema: Schema) {
  // One Y.Transaction, so that no editor renders a half-repaired memo.
  content.doc!.transact(() => {
    refit(content, schema.topNodeType)
  })
}

/** Returns the element's node, or null when the element was removed. */
function refit(shared: Y.XmlFragment, type: NodeType): Node | null {
  const children: Node[] = []
  for (const child of shared.toArray()) {
    if (child instanceof Y.XmlText) {
      dropMarksRefusedBy(type, child)
      children.push(...textNodes(child, type.schema))
    } else if (child instanceof Y.XmlElement) {
      const node = refit(child, type.schema.nodes[child.nodeName])
      if (node) children.push(node)
    }
  }

  const missing = missingAround(type, children)
  const nodes = missing && [...missing.before, ...children, ...missing.after]
  const isRoot = !(shared instanceof Y.XmlElement)
  if (nodes && (isRoot || type.isLeaf || children.length || nodes.some(holdsTextblock))) {
    insertMissing(shared, missing)
    return type.create(isRoot ? null : shared.getAttributes(), nodes)
  }
  if (!isRoot) remove(shared)
  return null
}

/** The nodes that the schema requires before and after the children, or null when none help. */
function missingAround(type: NodeType, children: readonly Node[]) {
  const content = Fragment.from(children)
  const before = type.contentMatch.fillBefore(content)
  const after =
    before && type.contentMatch.matchFragment(before.append(content))?.fillBefore(Fragment.empty, true)
  return after ? { before: before.content, after: after.content } : null
}

/** An emptied element stays when its required content has a textblock to type in. */
function holdsTextblock(node: Node): boolean {
  return node.isTextblock || node.content.content.some(holdsTextblock)
}

function insertMissing(
  shared: Y.XmlFragment,
  { before, after }: Record<'before' | 'after', readonly Node[]>,
) {
  if (before.length) writeAsEveryone(shared, () => shared.insert(0, before.map(sharedElement)))
  if (after.length) writeAsEveryone(shared, () => shared.insert(shared.length, after.map(sharedElement)))
}

/** The Y.XmlElement of a block without text, for content that is written past the editor. */
export function sharedElement(node: Node): Y.XmlElement {
  const element = new Y.XmlElement(node.type.name)
  for (const [name, value] of Object.entries(node.attrs))
    if (value !== null) element.setAttribute(name, value)
  element.insert(0, node.content.content.map(sharedElement))
  return element
}

function remove(element: Y.XmlElement) {
  const parent = element.parent as Y.XmlFragment
  parent.delete(parent.toArray().indexOf(element), 1)
}

function textNodes(text: Y.XmlText, schema: Schema): Node[] {
  return text
    .toDelta()
    .map(({ insert, attributes = {} }: { insert: string; attributes?: Record<string, object> }) =>
      schema.text(
        insert,
        Object.entries(attributes).map(([key, value]) => schema.mark(markName(key), value as Attrs)),
      ),
    )
}

function dropMarksRefusedBy(type: NodeType, text: Y.XmlText) {
  const refused = text
    .toDelta()
    .flatMap((run: { attributes?: object }) => Object.keys(run.attributes ?? {}))
    .filter((key: string) => !type.allowsMarkType(type.schema.marks[markName(key)]))
  if (refused.length)
    text.format(0, text.length, Object.fromEntries(refused.map((key: string) => [key, null])))
}
