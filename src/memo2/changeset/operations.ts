/** What a changeset does with the next characters of a text: insert, delete or keep them. */
export interface Operation {
  opcode: '+' | '-' | '='
  chars: number
  /** How many of the characters are newlines. */
  lines: number
  /** The numbers of its attributes in the pool, such as "*0*1a". A keep sets them; an empty value takes one away. */
  attribs: string
}

const OPERATION = /((?:\*[\da-z]+)*)(?:\|([\da-z]+))?([^*|\da-z])([\da-z]+)/g

export function readOperations(text: string): Operation[] {
  return Array.from(text.matchAll(OPERATION), ([, attribs, lines, opcode, chars]) => ({
    opcode: opcode as Operation['opcode'],
    chars: Number.parseInt(chars, 36),
    lines: lines ? Number.parseInt(lines, 36) : 0,
    attribs,
  }))
}

/** One kind of treatment for a whole text. Insertions and keeps are split after the last newline. */
export function operationsOver(opcode: Operation['opcode'], text: string, attribs = ''): Operation[] {
  const end = opcode === '-' ? text.length : text.lastIndexOf('\n') + 1
  const lines = newlinesIn(text)
  return [
    { opcode, chars: end, lines, attribs },
    { opcode, chars: text.length - end, lines: 0, attribs },
  ].filter(operation => operation.chars)
}

export function newlinesIn(text: string): number {
  let count = 0
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count++
  return count
}

/**
 * Writes operations in their one agreed form: neighbours joined, deletions ahead of insertions at the same place,
 * operations over several lines ending with a newline, nothing said of an unchanged end.
 */
export function writeOperations(operations: readonly Operation[]): string {
  const written: Operation[] = []
  let inserted: Operation[] = []
  const endInsertion = () => {
    for (const operation of inserted) written.push(operation)
    inserted = []
  }
  for (const operation of operations) {
    if (!operation.chars) continue
    if (operation.opcode === '=') endInsertion()
    append(operation.opcode === '+' ? inserted : written, operation)
  }
  endInsertion()
  while (written.at(-1)?.opcode === '=' && !written.at(-1)!.attribs) written.pop()
  return written.map(writeOperation).join('')
}

function append(list: Operation[], next: Operation) {
  const last = list.at(-1)
  const splitsAfterNewline = last && last.lines > 0 && next.lines === 0 && next.opcode !== '-'
  if (!last || !joins(last, next) || splitsAfterNewline) {
    list.push({ ...next })
    return
  }
  last.chars += next.chars
  last.lines += next.lines
  const linesBefore = list.at(-2)
  if (next.lines && linesBefore && joins(linesBefore, last)) {
    list.pop()
    linesBefore.chars += last.chars
    linesBefore.lines += last.lines
  }
}

function joins(one: Operation, next: Operation): boolean {
  return one.opcode === next.opcode && one.attribs === next.attribs
}

function writeOperation({ opcode, chars, lines, attribs }: Operation): string {
  return `${attribs}${lines ? `|${lines.toString(36)}` : ''}${opcode}${chars.toString(36)}`
}

/** Walks through operations in pieces. `current` is what is left of the operation it stands on. */
export class OperationReader {
  current?: Operation
  private next = 0
  private read = 0

  constructor(
    private readonly operations: readonly Operation[],
    private readonly bank: string,
  ) {
    this.advance()
  }

  /** Goes past a piece of the current operation. Gives the text that it inserts. */
  take({ chars, lines }: Piece): string {
    const { current, read } = this
    if (!current) return ''
    if (current.opcode === '+') this.read += chars
    current.chars -= chars
    current.lines -= lines
    if (!current.chars) this.advance()
    return this.bank.slice(read, this.read)
  }

  private advance() {
    const operation = this.operations[this.next++]
    this.current = operation && { ...operation }
  }
}

type Piece = Pick<Operation, 'chars' | 'lines'>

/** The part at the start that both operations cover. A missing operation keeps all that follows. */
export function commonPiece(one?: Operation, other?: Operation): Piece {
  const { chars, lines } = !other || (one && one.chars <= other.chars) ? one! : other
  return { chars, lines }
}
