import type { JSONContent } from '@tiptap/core'
import type { Attrs, Node, Schema } from '@tiptap/pm/model'
import { type Change, ChangeSet } from 'prosemirror-changeset'
import { stepMapsBetween } from '../editing/content/stepMapsBetween.ts'

export type DiffChangeType = 'insert' | 'delete' | 'modify'

/** One difference. Positions are those of the newer document. */
export type DiffChange = { from: number; to: number } & (
  | { type: 'insert' }
  /** `from` and `to` are the point where the content stood. */
  | { type: 'delete'; deletedContent: readonly Node[] }
  | { type: 'modify'; oldNode: Node; newNode: Node }
)

export interface DiffResult {
  changeSet: ChangeSet
  /** Insertions and deletions in their order, then modifications. */
  changes: readonly DiffChange[]
  stats: { insertions: number; deletions: number; modifications: number; totalChanges: number }
  oldDoc: Node
  newDoc: Node
}

/** A changed range in the older (A) and in the newer document (B). */
type Range = Pick<Change, 'fromA' | 'toA' | 'fromB' | 'toB'>

/** The blocks whose changed attributes count as a modification. So do those of every node without content. */
export const DIFF_ATOMIC_NODE_TYPES: readonly string[] = [
  'katex',
  'image',
  'table',
  'video',
  'fileCard',
  'customBlot',
  'memoBlot',
  'audioBlot',
  'mailBlot',
]

export const MINIMAL_DOC: JSONContent = { type: 'doc', content: [{ type: 'paragraph' }] }

/** Finds out what changed between two versions of a document. */
export class SemanticDiffEngine {
  readonly cacheMaxSize = 10
  private readonly cache = new Map<string, DiffResult>()

  constructor(private readonly schema: Schema) {}

  getCacheKey(older: JSONContent, newer: JSONContent): string {
    return JSON.stringify({ old: older, new: newer })
  }

  /** Throws when the schema doesn't allow the document. */
  jsonToDoc(json: JSONContent): Node {
    try {
      if (json?.type !== 'doc') throw new Error('not a document')
      const doc = this.schema.nodeFromJSON(json.content?.length ? json : MINIMAL_DOC)
      doc.check()
      return doc
    } catch (cause) {
      console.error('[SemanticDiffEngine] Invalid document', cause)
      throw new Error('Document conversion failed', { cause })
    }
  }

  /** The pieces of blocks that stood in a range of the older document. */
  extractDeletedNodes(older: Node, from: number, to: number): readonly Node[] {
    // A block that is only left or entered would be an empty piece, and a table without rows can't be drawn.
    while (from < to && !older.resolve(from).nodeAfter) from++
    while (from < to && !older.resolve(to).nodeBefore) to--
    if (from === to) return []
    const { content } = older.slice(from, to)
    const start = older.resolve(from)
    const parent = start.node(start.sharedDepth(to))
    return parent.isTextblock ? [parent.copy(content)] : content.content
  }

  /** Nodes that stand in both documents with other attributes, which a change set doesn't tell of. */
  detectAtomicNodeModifications(older: Node, newer: Node, { changes }: ChangeSet): DiffChange[] {
    const modifications: DiffChange[] = []
    let next = 0
    /** From positions in the newer document to those in the older one. */
    let shift = 0
    newer.descendants((newNode, from) => {
      for (; changes[next]?.toB <= from; next++) shift = changes[next].toA - changes[next].toB
      const isInserted = changes[next]?.fromB <= from
      if (isInserted || !isAtomic(newNode)) return
      const oldNode = older.nodeAt(from + shift)
      if (oldNode?.type !== newNode.type || this.areAttrsEqual(oldNode.attrs, newNode.attrs)) return
      // Records and lists are never identical in two documents.
      if (oldNode.sameMarkup(newNode)) return
      modifications.push({ type: 'modify', from, to: from + newNode.nodeSize, oldNode, newNode })
    })
    return modifications
  }

  areAttrsEqual(one: Attrs, other: Attrs): boolean {
    const names = Object.keys(one)
    return names.length === Object.keys(other).length && names.every(name => one[name] === other[name])
  }

  computeDiff(older: JSONContent, newer: JSONContent): DiffResult {
    const key = this.getCacheKey(older, newer)
    const known = this.cache.get(key)
    if (known) return known
    try {
      const result = this.compare(this.jsonToDoc(older), this.jsonToDoc(newer))
      this.cache.set(key, result)
      if (this.cache.size > this.cacheMaxSize) this.cache.delete(this.cache.keys().next().value!)
      return result
    } catch (cause) {
      console.error('[SemanticDiffEngine]', cause)
      const reason = cause instanceof Error ? cause.message : String(cause)
      throw new Error(`Diff computation failed: ${reason}`, { cause })
    }
  }

  private compare(oldDoc: Node, newDoc: Node): DiffResult {
    const changeSet = ChangeSet.create(oldDoc).addSteps(newDoc, stepMapsBetween(oldDoc, newDoc), null)
    const textChanges = changeSet.changes.flatMap((change, at, all) => {
      const range = withWholeCharacters(oldDoc, newDoc, change)
      return this.textChanges(oldDoc, fromWordStart(oldDoc, newDoc, range, all[at - 1]?.toB ?? 0))
    })
    const modifications = this.detectAtomicNodeModifications(oldDoc, newDoc, changeSet)
    const insertions = textChanges.filter(({ type }) => type === 'insert').length
    const stats = {
      insertions,
      deletions: textChanges.length - insertions,
      modifications: modifications.length,
      totalChanges: textChanges.length + modifications.length,
    }
    return { changeSet, changes: [...textChanges, ...modifications], stats, oldDoc, newDoc }
  }

  private textChanges(oldDoc: Node, { fromA, toA, fromB, toB }: Range): DiffChange[] {
    const changes: DiffChange[] = []
    if (fromB < toB) changes.push({ type: 'insert', from: fromB, to: toB })
    if (fromA < toA) {
      const deletedContent = this.extractDeletedNodes(oldDoc, fromA, toA)
      // A line that stood behind a table isn't shown between its last row and a new one.
      const at = oldDoc.resolve(fromA).nodeAfter ? fromB : toB
      changes.push({ type: 'delete', from: at, to: at, deletedContent })
    }
    return changes
  }
}

const isAtomic = ({ type, isLeaf, isText }: Node) =>
  (isLeaf && !isText) || DIFF_ATOMIC_NODE_TYPES.includes(type.name)

/** A change set compares UTF-16 units, and two emojis may differ in their second half only. */
function withWholeCharacters(oldDoc: Node, newDoc: Node, { fromA, toA, fromB, toB }: Range): Range {
  const before = splitsCharacter(oldDoc, fromA) || splitsCharacter(newDoc, fromB) ? 1 : 0
  const after = splitsCharacter(oldDoc, toA) || splitsCharacter(newDoc, toB) ? 1 : 0
  return { fromA: fromA - before, toA: toA + after, fromB: fromB - before, toB: toB + after }
}

function splitsCharacter(doc: Node, pos: number): boolean {
  const { textOffset, parent, parentOffset } = doc.resolve(pos)
  return textOffset > 0 && /^[\uD800-\uDBFF]/.test(parent.textBetween(parentOffset - 1, parentOffset))
}

/**
 * In "one two three", "two " may as well be "wo t". Moves text that was only inserted or only deleted back to where a word
 * begins, if it is the same there.
 */
function fromWordStart(oldDoc: Node, newDoc: Node, range: Range, previousEnd: number): Range {
  const { fromA, toA, fromB, toB } = range
  if (fromA < toA && fromB < toB) return range
  const [doc, from, to] = fromA < toA ? [oldDoc, fromA, toA] : [newDoc, fromB, toB]
  const { parent, parentOffset: start } = doc.resolve(from)
  const end = start + to - from
  if (!parent.isTextblock || end > parent.content.size) return range
  const text = parent.textBetween(0, end, null, LEAF)
  for (let by = 0; fromB - by >= previousEnd; by++) {
    const before = text[start - by - 1]
    if (before === undefined || /\s/.test(before))
      return { fromA: fromA - by, toA: toA - by, fromB: fromB - by, toB: toB - by }
    if (before === LEAF || before !== text[end - by - 1]) break
  }
  return range
}

/** Stands for a node without content, which takes one position. */
const LEAF = '\uFFFC'
