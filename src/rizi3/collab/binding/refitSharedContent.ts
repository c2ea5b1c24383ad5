import { type Attrs, Fragment, type Node, type NodeType, type Schema } from '@tiptap/pm/model'
import * as Y from 'yjs'
import { markName } from './markName.ts'
import { writeAsEveryone } from './writeAsEveryone.ts'

/**
 * Makes the Y.XmlFragment fit the schema again. After concurrent edits, elements may lack content that they require: two
 * users who each delete half of a table cell leave it empty, which ProseMirror can't build. An emptied table is removed.
 * Faulty clients may write text outside of blocks, or blocks where none can stand: their words get paragraphs, the rest
 * goes.
 */
export function refitSharedContent(content: Y.XmlFragment, schema: Schema) {
  // One Y.Transaction, so that no editor renders a half-repaired memo.
  content.doc!.transact(() => {
    refit(content, schema.topNodeType)
  })
}

/** Returns the element's node, or null when the element was removed. */
function refit(shared: Y.XmlFragment, type: NodeType): Node | null {
  removePlainValues(shared)
  const children: Node[] = []
  for (const child of shared.toArray()) {
    if (child instanceof Y.XmlText && type.inlineContent) {
      children.push(...textNodes(child, type))
      continue
    }
    const element = child instanceof Y.XmlText ? wrapWords(shared, child, type) : child
    const childType = element instanceof Y.XmlElement && type.schema.nodes[element.nodeName]
    if (!childType || childType.isText) {
      if (element) children.push(...keepWords(shared, element as Y.XmlElement, type))
      continue
    }
    const node = refit(element, childType)
    if (node && missingAround(type, [node])) children.push(node)
    else if (node) children.push(...keepWords(shared, element, type))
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

/** Removes null, numbers and other values that are no shared types. */
function removePlainValues(shared: Y.XmlFragment) {
  for (const [index, child] of [...shared.toArray().entries()].reverse())
    if (!((child as unknown) instanceof Y.AbstractType)) shared.delete(index, 1)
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
  if (before.length) writeAsEveryone(shared, () => shared.insert(0, before.map(bareElement)))
  if (after.length) writeAsEveryone(shared, () => shared.insert(shared.length, after.map(bareElement)))
}

/** Has no attributes: the schema gives them their defaults, and another build may have other ones than this. */
function bareElement({ type, content }: Node): Y.XmlElement {
  const element = new Y.XmlElement(type.name)
  element.insert(0, content.content.map(bareElement))
  return element
}

function remove(child: Y.XmlElement | Y.XmlText) {
  const parent = child.parent as Y.XmlFragment
  parent.delete(parent.toArray().indexOf(child), 1)
  forgetMisplaced(child._item!, parent.doc!)
}

/** y-tiptap passes deleted children, too, when it looks for the caret, and throws at a Y.Map or a Y.Array. */
export function forgetMisplaced(deleted: Y.Item, { store }: Y.Doc) {
  const type = deleted.content instanceof Y.ContentType && deleted.content.type
  const isXml = type instanceof Y.XmlFragment || type instanceof Y.Text || type instanceof Y.XmlHook
  if (type && !isXml && deleted.parent instanceof Y.XmlFragment) deleted.gc(store, false)
}

/** Removes an element that can't stand here; its words get paragraphs, or join the line that it stands in. */
function keepWords(shared: Y.XmlFragment, misplaced: Y.XmlElement, type: NodeType): Node[] {
  const isText = (each: unknown) => each instanceof Y.XmlText
  const texts = misplaced instanceof Y.XmlElement ? [...misplaced.createTreeWalker(isText)] : []
  const kept = texts.flatMap(text => {
    const line = wrapWords(shared, text as Y.XmlText, type, misplaced)
    if (line instanceof Y.XmlText) return textNodes(line, type)
    return (line && refit(line, type.schema.nodes[line.nodeName])) ?? []
  })
  remove(misplaced)
  return kept
}

/** Puts text that stands outside of a textblock into a paragraph. Gives the element that now holds it, if there is one. */
function wrapWords(
  shared: Y.XmlFragment,
  text: Y.XmlText,
  { contentMatch, inlineContent, schema }: NodeType,
  place: Y.XmlText | Y.XmlElement = text,
) {
  dropEmbeds(text)
  const { paragraph } = schema.nodes
  const around = inlineContent ? [] : contentMatch.findWrapping(paragraph)?.concat(paragraph)
  const wrappers = text.length ? around : null
  const index = shared.toArray().indexOf(place)
  if (wrappers) {
    const written = text.toDelta()
    const words = new Y.XmlText()
    words.applyDelta(written)
    const element = wrappers.reduceRight<Y.XmlElement | Y.XmlText>((inner, { name }) => {
      const outer = new Y.XmlElement(name)
      outer.insert(0, [inner])
      return outer
    }, words)
    writeAsEveryone(shared, () => shared.insert(index, [element]), JSON.stringify(written))
  }
  remove(text)
  return wrappers ? (shared.get(index) as Y.XmlElement | Y.XmlText) : null
}

function dropEmbeds(text: Y.XmlText) {
  let at = 0
  for (const { insert } of text.toDelta()) {
    if (typeof insert === 'string') at += insert.length
    else text.delete(at, 1)
  }
}

/** The nodes of a textblock's text, which loses what can't stand there. */
function textNodes(text: Y.XmlText, type: NodeType): Node[] {
  const { schema } = type
  dropEmbeds(text)
  dropMarksRefusedBy(type, text)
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
