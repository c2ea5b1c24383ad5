import type { MarkType, NodeType, Schema } from '@tiptap/pm/model'
import * as Y from 'yjs'
import type { UnknownTypeInfo } from '../../shell/editorStore.ts'
import { keepAttribute } from './keepAttribute.ts'
import { markName } from './markName.ts'
import { forgetMisplaced, refitSharedContent } from './refitSharedContent.ts'

/**
 * A node type, mark type or attribute that a newer build wrote into the Y.Doc and this schema lacks, or what no build
 * writes: something else than elements in the root, or than elements and text in an element.
 */
export type NewerContent =
  | { kind: 'misplaced' }
  | ({ kind: 'node' | 'mark' } & UnknownTypeInfo)
  | { kind: 'attribute'; name: string; owner: NodeType | MarkType }

/** How far elements may be inside each other: drawing 1,500 to 2,500 overflows the call stack. */
const MAX_DEPTH = 1000

type SharedType = Y.XmlFragment | Y.XmlElement | Y.XmlText | Y.XmlHook

/** y-tiptap adds it between two snapshots. It is never part of a memo. */
const CHANGE_MARK = 'ychange'

/** Finds what the schema lacks, depth first. The inside of an unknown element is not visited. */
export function* newerContentIn(
  shared: SharedType,
  schema: Schema,
  depth = depthOf(shared),
): Generator<NewerContent> {
  if (shared instanceof Y.XmlText) {
    for (const run of shared.toDelta()) yield* newerMarks(run.attributes, schema)
    return
  }
  if (shared instanceof Y.XmlElement) {
    const type = schema.nodes[shared.nodeName]
    if (!type || depth > MAX_DEPTH) return yield { kind: 'node', name: shared.nodeName }
    if (type.isText) return yield { kind: 'misplaced' }
    yield* newerAttributes(type, shared.getAttributes())
  }
  if (shared instanceof Y.XmlFragment) {
    for (const child of shared.toArray()) yield* newerChild(shared, child, schema, depth + 1)
  }
}

function* newerChild(
  parent: SharedType,
  child: unknown,
  schema: Schema,
  depth?: number,
): Generator<NewerContent> {
  const isText = child instanceof Y.XmlText && parent instanceof Y.XmlElement
  if (isText || child instanceof Y.XmlElement) yield* newerContentIn(child, schema, depth)
  else yield { kind: 'misplaced' }
}

function depthOf({ parent }: SharedType): number {
  return parent ? depthOf(parent as SharedType) + 1 : 0
}

function* newerMarks(marks: Record<string, object> | undefined, schema: Schema): Generator<NewerContent> {
  for (const key in marks) {
    const type = schema.marks[markName(key)]
    if (type) yield* newerAttributes(type, marks[key])
    else yield { kind: 'mark', name: key }
  }
}

function* newerAttributes(owner: NodeType | MarkType, attributes: object | null): Generator<NewerContent> {
  // A text here would be read as one attribute for each of its letters.
  if (typeof attributes !== 'object') return
  const declared = owner.spec.attrs ?? {}
  for (const name in attributes) {
    if (!Object.hasOwn(declared, name) && name !== CHANGE_MARK) yield { kind: 'attribute', name, owner }
  }
}

const writeBackBlockedDocs = new WeakSet<Y.Doc>()

/** Whether the Y.Doc ever held a node or mark type that this build lacks, or couldn't be drawn. */
export function isWriteBackBlocked(yDoc: Y.Doc): boolean {
  return writeBackBlockedDocs.has(yDoc)
}

/** An event of our own, which the types of Y.Doc don't list. */
const UNKNOWN_TYPE = 'unknownNode' as 'update'

/** Calls the listener for every type found that this build lacks. Returns the unsubscribe function. */
export function onUnknownType(yDoc: Y.Doc, listener: (info: UnknownTypeInfo) => void): () => void {
  yDoc.on(UNKNOWN_TYPE, listener as never)
  return () => yDoc.off(UNKNOWN_TYPE, listener as never)
}

/** From now on, nothing that an editor shows is written into the Y.Doc: it shows less than that holds. */
export function blockWriteBack(yDoc: Y.Doc, missing: UnknownTypeInfo) {
  writeBackBlockedDocs.add(yDoc)
  yDoc.emit(UNKNOWN_TYPE, [missing] as never)
}

/**
 * Adds unknown attributes to the schema, now and with every remote change, before y-tiptap renders them. Unknown node and
 * mark types block writing back, and the Y.Doc emits "unknownNode". What is misplaced is repaired, for y-tiptap throws at
 * it. Returns the unsubscribe function.
 */
export function watchForNewerContent(content: Y.XmlFragment, schema: Schema): () => void {
  const yDoc = content.doc!

  function prepareFor(all: Iterable<NewerContent>) {
    let isMisplaced = false
    for (const found of all) {
      if (found.kind === 'misplaced') isMisplaced = true
      else if (found.kind === 'attribute') keepAttribute(found.owner, found.name)
      else blockWriteBack(yDoc, { name: found.name, kind: found.kind })
    }
    if (isMisplaced && !isWriteBackBlocked(yDoc)) refitSharedContent(content, schema)
  }

  function checkRemoteChange(events: Y.YEvent<Y.XmlText | Y.XmlFragment>[], transaction: Y.Transaction) {
    // What the editor itself writes, undo and redo hold nothing new. The state of a published meeting may.
    if (transaction.local && transaction.origin !== 'host.set') return
    // Somebody else may have repaired the memo already.
    Y.iterateDeletedStructs(transaction, transaction.deleteSet, struct => {
      if (struct instanceof Y.Item) forgetMisplaced(struct, yDoc)
    })
    prepareFor(events.flatMap(event => [...newerInEvent(event, schema)]))
  }

  prepareFor(newerContentIn(content, schema))
  content.observeDeep(checkRemoteChange as Parameters<Y.XmlFragment['observeDeep']>[0])
  return () => content.unobserveDeep(checkRemoteChange as Parameters<Y.XmlFragment['observeDeep']>[0])
}

function* newerInEvent(event: Y.YEvent<Y.XmlText | Y.XmlFragment>, schema: Schema): Generator<NewerContent> {
  const { target } = event
  if (target instanceof Y.XmlText) return yield* newerContentIn(target, schema)
  if (target instanceof Y.XmlElement) {
    const type = schema.nodes[target.nodeName]
    if (!type) return
    if (event.keys.size) yield* newerAttributes(type, target.getAttributes())
  }
  for (const { content } of event.changes.added) {
    yield* newerChild(target, content instanceof Y.ContentType && content.type, schema)
  }
}
