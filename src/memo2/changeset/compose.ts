/*
 * Joins two changesets into one, or a text and a changeset into the next text. Both use the same
 * walk, because a text is treated as a change that only inserts. Lengths are compared first, as
 * the walk itself would not notice that the two don't fit.
 */
import type { AttributePool } from './attributePool.ts'
import {
  commonPiece,
  type Operation,
  OperationReader,
  readOperations,
  writeOperations,
} from './operations.ts'
import { type Changeset, pack, unpack } from './pack.ts'

/** A text whose characters carry attributes. It always ends with a newline. */
export interface AttributedText {
  text: string
  attribs: string
}

/** One changeset that does what the first and then the second do. */
export function compose(first: string, second: string, pool: AttributePool): string {
  const [one, two] = [unpack(first), unpack(second)]
  if (one.newLength !== two.oldLength)
    throw new Error(
      `A changeset for ${two.oldLength} characters can't follow one that leaves ${one.newLength}`,
    )
  return pack({ oldLength: one.oldLength, newLength: two.newLength, ...join(one, two, pool) })
}

/** The attributed text after the change. */
export function applyTo(text: AttributedText, changeset: string, pool: AttributePool): AttributedText {
  const change = unpack(changeset)
  if (change.oldLength !== text.text.length)
    throw new Error(`A changeset for ${change.oldLength} characters meets a text of ${text.text.length}`)
  const { bank, operations } = join(
    { bank: text.text, operations: readOperations(text.attribs) },
    change,
    pool,
  )
  return { text: bank, attribs: writeOperations(operations) }
}

type Content = Pick<Changeset, 'operations' | 'bank'>

/**
 * If the first inserts "abc" and the second keeps one character and deletes one, the pieces leave
 * two insertions and the bank "ac".
 */
function join(first: Content, second: Content, pool: AttributePool): Content {
  const before = new OperationReader(first.operations, first.bank)
  const after = new OperationReader(second.operations, second.bank)
  const operations: Operation[] = []
  let bank = ''

  while (before.current || after.current) {
    const [one, two] = [before.current, after.current]
    // The second change never saw these characters, so their deletion passes through without using
    // up any of its operations.
    if (one?.opcode === '-') {
      // Copied before the reader moves on, since taking a piece shrinks the current operation in
      // place.
      operations.push({ ...one })
      before.take(one)
    } else if (two?.opcode === '+') {
      operations.push({ ...two })
      bank += after.take(two)
    } else {
      const piece = commonPiece(one, two)
      // A changeset says nothing of an unchanged end, so a missing operation counts as a keep.
      const opcode = one?.opcode ?? '='
      if (two?.opcode !== '-') {
        const attribs = changedAttributes(one?.attribs ?? '', two?.attribs ?? '', opcode === '=', pool)
        operations.push({ ...piece, opcode, attribs })
      } else if (opcode === '=') {
        // Only characters of the old text need a deletion. Those that the first inserted just
        // vanish, from the bank too.
        operations.push({ ...piece, opcode: '-', attribs: '' })
      }
      const text = before.take(piece)
      if (two?.opcode !== '-') bank += text
      after.take(piece)
    }
  }
  return { operations, bank }
}

/** What is left of attributes after others were set over them. Only a keep has to remember what it takes away. */
function changedAttributes(before: string, set: string, isKeep: boolean, pool: AttributePool): string {
  if (!set) return before
  // Later pairs replace earlier ones of the same name.
  const entries = new Map([...pool.entries(before), ...pool.entries(set)])
  // Setting bold to "" over an insertion drops the pair, but a keep retains it, to take bold from
  // the older text.
  return pool.write([...entries].filter(([, value]) => isKeep || value !== ''))
}
