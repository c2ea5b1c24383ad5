import type Delta from 'quill-delta'
import type { Op } from 'quill-delta'
import type { AttributePool, PoolEntry } from '../changeset/attributePool.ts'
import { type Operation, operationsOver } from '../changeset/operations.ts'
import { pack } from '../changeset/pack.ts'
import { toPoolText } from './attributeText.ts'
import { MemoBlotName, SEARCH_MARK } from './embeds.ts'

/** The editor's change of `oldDocument` as a changeset. The pool takes in the attributes that are new to it. */
export function deltaToChangeset(
  oldLength: number,
  newLength: number,
  delta: Delta,
  oldDocument: Delta,
  pool: AttributePool,
): { changeset: string; gapool: AttributePool } {
  const old = new TextReader(oldDocument.ops)
  const operations: Operation[] = []
  let bank = ''

  for (const { insert, delete: deleted, retain, attributes } of delta.ops) {
    if (deleted) {
      operations.push(...operationsOver('-', old.read(deleted)))
    } else if (retain) {
      const kept = old.read(typeof retain === 'number' ? retain : 1)
      operations.push(...operationsOver('=', kept, pool.write(entriesOf(withWholeLineKind(attributes)))))
    } else if (typeof insert === 'string') {
      const set = entriesOf(attributes).filter(([, value]) => value)
      operations.push(...operationsOver('+', insert, pool.write(set)))
      bank += insert
    } else if (insert) {
      const set = entriesOf(attributes).filter(([, value]) => value)
      operations.push(...operationsOver('+', '*', pool.write([...set, embedEntry(insert)])))
      bank += '*'
    }
  }
  return { changeset: pack({ oldLength, newLength, operations, bank }), gapool: pool }
}

const LINE_KINDS = { header: null, list: null, blockquote: null }

/** A line is of one kind. Who sets it takes all others away, so that two people together can't make it two. */
function withWholeLineKind(attributes: Op['attributes']): Op['attributes'] {
  const setsKind = Object.keys(LINE_KINDS).some(kind => attributes?.[kind])
  return setsKind ? { ...LINE_KINDS, ...attributes } : attributes
}

function entriesOf(attributes: Op['attributes']): PoolEntry[] {
  return Object.entries(attributes ?? {})
    .filter(([name]) => name !== SEARCH_MARK)
    .map(([name, value]) => [name, toPoolText(value)])
}

/** An embed of a kind that memos don't have is kept whole as one that the page can't show. */
function embedEntry(embed: Record<string, unknown>): PoolEntry {
  const name = MemoBlotName.find(each => each in embed)
  return name ? [name, JSON.stringify(embed[name]) ?? 'null'] : ['unsupported-blot', JSON.stringify(embed)]
}

/** Reads through the text of a document, in which each embed is a "*". */
class TextReader {
  private index = 0
  private offset = 0

  constructor(private readonly ops: readonly Op[]) {}

  read(length: number): string {
    let text = ''
    while (text.length < length && this.index < this.ops.length) {
      const { insert } = this.ops[this.index]
      const content = typeof insert === 'string' ? insert : '*'
      const end = Math.min(content.length, this.offset + length - text.length)
      text += content.slice(this.offset, end)
      this.offset = end
      if (end === content.length) {
        this.index++
        this.offset = 0
      }
    }
    return text
  }
}
