import type { MarkType, NodeType, Schema } from '@tiptap/pm/model'
import * as Y from 'yjs'
import type { UnknownTypeInfo } from '../../shell/editorStore.ts'
import { keepAttribute } from './keepAttribute.ts'
import { markName } from './markName.ts'

/** A node type, mark type or attribute that a newer build wrote into the Y.Doc and this schema lacks. */
type NewerContent =
  | ({ kind: 'node' | 'mark' } & UnknownTypeInfo)
  | { kind: 'attribute'; name: string; owner: NodeType | MarkType }

type SharedType = Y.XmlFragment | Y.XmlElement | Y.XmlText | Y.XmlHook

/** y-tiptap adds it between two snapshots. It is never part of a memo. */
const CHANGE_MARK = 'ychange'

/** Finds what the schema lacks, depth first. The inside of an unknown element is not visited. */
export function* newerContentIn(shared: SharedType, schema: Schema): Generator<NewerContent> {
  if (shared instanceof Y.XmlText) {
    for (const run of shared.toDelta()) yield* newerMarks(run.attributes, schema)
    return
  }
  if (shared instanceof Y.XmlElement) {
    const type = schema.nodes[shared.nodeName]
    if (!type) return yield { kind: 'node', name: shared.nodeName }
    yield* newerAttributes(type, shared.getAttributes())
  }
  if (shared instanceof Y.XmlFragment) {
    for (const child of shared.toArray()) yield* newerContentIn(child as SharedType, schema)
  }
}

function* newerMarks(marks: Record<string, object> | undefined, schema: Schema): Generator<NewerContent> {
  for (const key in marks) {
    const type = schema.marks[markName(key)]
    if (type) yield* newerAttributes(type, marks[key])
    else yield { kind: 'mark', name: key }
  }
}

function* newerAttributes(owner: NodeType | MarkType, attributes: object | null): Generator<NewerContent> {
  const declared = owner.spec.attrs ?? {}
  for (const name in attributes) {
    if (!Object.hasOwn(declared, name) && name !== CHANGE_MARK) yield { kind: 'attribute', name, owner }
  }
}

const writeBackBlockedDocs = new WeakSet<Y.Doc>()

/** Whether the Y.Doc ever held a node or mark type that this build lacks. */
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

/**
 * Adds unknown attributes to the schema, now and with every remote change, before y-tiptap renders them. Unknown node and
 * mark types block writing back, and the Y.Doc emits "unknownNode". Returns the unsubscribe function.
 */
export function watchForNewerContent(content: Y.XmlFragment, schema: Schema): () => void {
  const yDoc = content.doc!

  function prepareFor(found: NewerContent) {
    if (found.kind === 'attribute') return keepAttribute(found.owner, found.name)
    writeBackBlockedDocs.add(yDoc)
    const { name, kind } = found
    yDoc.emit(UNKNOWN_TYPE, [{ name, kind } satisfies UnknownTypeInfo] as never)
  }

  function checkRemoteChange(events: Y.YEvent<Y.XmlText | Y.XmlFragment>[], transaction: Y.Transaction) {
    // What the editor itself writes, undo and redo hold nothing new. The state of a published meeting may.
    if (transaction.local && transaction.origin !== 'host.set') return
    for (const event of events) for (const found of newerInEvent(event, schema)) prepareFor(found)
  }

  for (const found of newerContentIn(content, schema)) prepareFor(found)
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
    if (content instanceof Y.ContentType) yield* newerContentIn(content.type as unknown as SharedType, schema)
  }
}
