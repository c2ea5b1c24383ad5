import { newlinesIn, type Operation, readOperations, writeOperations } from './operations.ts'

/** A change of a text: what happens to its characters from the first on, and the characters that join. */
export interface Changeset {
  oldLength: number
  newLength: number
  operations: readonly Operation[]
  /** All inserted characters in a row. */
  bank: string
}

const PACKED = /^Z:([\da-z]+)([><])([\da-z]+)([^$]*)\$/

/** The text form of a changeset: typing X before "ab" and a newline is `Z:3>1+1$X`. */
export function pack({ oldLength, newLength, operations, bank }: Changeset): string {
  const sign = newLength < oldLength ? '<' : '>'
  const difference = Math.abs(newLength - oldLength).toString(36)
  return `Z:${oldLength.toString(36)}${sign}${difference}${writeOperations(operations)}$${bank}`
}

/** Reads the text form. Throws when it is none. */
export function unpack(packed: string): Changeset {
  const header = PACKED.exec(packed)
  if (!header) throw new Error(`Not a changeset: ${String(packed).slice(0, 80)}`)
  const [head, oldDigits, sign, difference, operations] = header
  const oldLength = Number.parseInt(oldDigits, 36)
  const change = Number.parseInt(difference, 36)
  return {
    oldLength,
    newLength: sign === '>' ? oldLength + change : oldLength - change,
    operations: readOperations(operations),
    bank: packed.slice(head.length),
  }
}

/** The changeset that leaves a text of this length as it is. */
export function identity(length: number): string {
  return `Z:${length.toString(36)}>0$`
}

export function isIdentity(packed: string): boolean {
  return /^Z:[\da-z]+>0\$$/.test(packed)
}

/** Gives the changeset back if it is sound: its lengths and newlines agree with its operations. Throws otherwise. */
export function checked(packed: string): string {
  const { oldLength, newLength, operations, bank } = unpack(packed)
  let [seen, inserted, deleted] = [0, 0, 0]
  for (const { opcode, chars, lines } of operations) {
    if (opcode === '+') {
      const text = bank.slice(inserted, inserted + chars)
      if (newlinesIn(text) !== lines) throw new Error('A changeset miscounts its lines')
      inserted += chars
    } else if (opcode === '-' || opcode === '=') {
      seen += chars
      if (opcode === '-') deleted += chars
    } else throw new Error(`A changeset says ${JSON.stringify(opcode)}`)
  }
  if (inserted !== bank.length || seen > oldLength || newLength !== oldLength + inserted - deleted)
    throw new Error('A changeset miscounts its characters')
  return packed
}
