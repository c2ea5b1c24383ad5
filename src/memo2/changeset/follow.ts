import type { AttributePool } from './attributePool.ts'
import { commonPiece, type Operation, OperationReader } from './operations.ts'
import { pack, unpack } from './pack.ts'

/**
 * Two changes were made to the same text, and `done` came first: gives `change` as it applies after it. Following both
 * ways leads to one text, when exactly one of the two comes first where both insert at one place.
 */
export function follow(done: string, change: string, changeComesFirst: boolean, pool: AttributePool): string {
  const [theirs, ours] = [unpack(done), unpack(change)]
  if (theirs.oldLength !== ours.oldLength)
    throw new Error(`Changes of ${theirs.oldLength} and of ${ours.oldLength} characters can't meet`)
  const before = new OperationReader(theirs.operations, theirs.bank)
  const after = new OperationReader(ours.operations, ours.bank)
  const operations: Operation[] = []
  let newLength = theirs.newLength

  while (before.current || after.current) {
    const [one, two] = [before.current, after.current]
    if (two?.opcode === '+' && (one?.opcode !== '+' || changeComesFirst)) {
      operations.push({ ...two })
      newLength += two.chars
      after.take(two)
    } else if (one?.opcode === '+') {
      operations.push({ ...one, opcode: '=', attribs: '' })
      before.take(one)
    } else {
      const piece = commonPiece(one, two)
      const opcode = two?.opcode ?? '='
      if (one?.opcode !== '-') {
        if (opcode === '-') newLength -= piece.chars
        const attribs = stillToSet(one?.attribs ?? '', two?.attribs ?? '', pool)
        operations.push({ ...piece, opcode, attribs })
      }
      before.take(piece)
      after.take(piece)
    }
  }
  return pack({ oldLength: theirs.newLength, newLength, operations, bank: ours.bank })
}

/** Where both set one attribute, the value that sorts first wins, whoever was earlier. */
function stillToSet(done: string, wanted: string, pool: AttributePool): string {
  if (!done || !wanted) return wanted
  const set = new Map(pool.entries(done))
  return pool.write(pool.entries(wanted).filter(([name, value]) => !set.has(name) || value < set.get(name)!))
}
