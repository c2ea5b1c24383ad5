import Quill, { type EmitterSource, type Range } from 'quill/core.js'
import Delta, { type Op } from 'quill-delta'
import { keepTablesWhole } from '../table/keepTablesWhole.ts'

type Formats = Record<string, unknown>

/** The editor. Whatever way a user deletes something, tables keep their cells. */
export class MemoEditor extends Quill {
  private changesTable = false

  override updateContents(delta: Delta | Op[], source?: EmitterSource): Delta {
    const isFree = source !== 'user' || this.changesTable || this.history.ignoreChange
    const change = new Delta(delta)
    const allowed = isFree ? change : keepTablesWhole(this.editor.delta, withoutMarks(change))
    return super.updateContents(allowed.map(losingFormatsFirst), source)
  }

  override deleteText(range: Range, source?: EmitterSource): Delta
  override deleteText(index: number, length: number, source?: EmitterSource): Delta
  override deleteText(at: Range | number, length?: number | EmitterSource, source?: EmitterSource): Delta {
    const isRange = typeof at === 'object'
    const [start, size] = isRange ? [at.index, at.length] : [at, Number(length)]
    const from = isRange ? (length as EmitterSource | undefined) : source
    return this.updateContents(new Delta().retain(start).delete(size), from)
  }

  /** After a deletion the editor hands the formats of its first line on. A place in a table is none to hand on. */
  override formatLine(index: number, length: number, formats: Formats | string, ...rest: unknown[]): Delta {
    const given = typeof formats === 'string' ? formats : without(formats, 'table-col', 'table-cell-line')
    return super.formatLine(index, length, given as string, ...(rest as [unknown, EmitterSource?]))
  }

  /** Nobody writes in the line of a column: what takes its place must not become one. */
  override getFormat(at?: Range | number, length?: number): Formats {
    return without(super.getFormat(at as number, length), 'table-col')
  }

  /** Changes the cells of a table in the user's name. */
  changeTable(change: Delta): void {
    this.changesTable = true
    this.updateContents(change, 'user')
    this.changesTable = false
  }
}

function without(formats: Formats, ...names: string[]): Formats {
  return Object.fromEntries(Object.entries(formats).filter(([name]) => !names.includes(name)))
}

/** Formats are set in their order, and a line takes no list or heading before it has left its table. */
function losingFormatsFirst(op: Op): Op {
  if (!op.attributes) return op
  const lost = Object.entries(op.attributes).filter(([, value]) => value === null)
  return { ...op, attributes: { ...Object.fromEntries(lost), ...op.attributes } }
}

/** Pasted text may hold the character that the editor takes for its own marks. */
function withoutMarks(change: Delta): Delta {
  const isMarked = ({ insert }: Op) => typeof insert === 'string' && insert.includes('\ufeff')
  if (!change.ops.some(isMarked)) return change
  return change.reduce(
    (clean, op) =>
      clean.push(isMarked(op) ? { ...op, insert: String(op.insert).replaceAll('\ufeff', '') } : op),
    new Delta(),
  )
}
