import Quill, { type EmitterSource, type Range } from 'quill/core.js'
import Delta, { type Op } from 'quill-delta'
import { keepTablesWhole } from '../table/keepTablesWhole.ts'

/** The editor. Whatever way a user deletes something, tables keep their cells. */
export class MemoEditor extends Quill {
  private changesTable = false

  override updateContents(delta: Delta | Op[], source?: EmitterSource): Delta {
    const isFree = source !== 'user' || this.changesTable || this.history.ignoreChange
    return super.updateContents(
      isFree ? delta : keepTablesWhole(this.editor.delta, withoutMarks(new Delta(delta))),
      source,
    )
  }

  override deleteText(range: Range, source?: EmitterSource): Delta
  override deleteText(index: number, length: number, source?: EmitterSource): Delta
  override deleteText(at: Range | number, length?: number | EmitterSource, source?: EmitterSource): Delta {
    const isRange = typeof at === 'object'
    const [start, size] = isRange ? [at.index, at.length] : [at, Number(length)]
    const from = isRange ? (length as EmitterSource | undefined) : source
    return this.updateContents(new Delta().retain(start).delete(size), from)
  }

  /** Changes the cells of a table in the user's name. */
  changeTable(change: Delta): void {
    this.changesTable = true
    this.updateContents(change, 'user')
    this.changesTable = false
  }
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
