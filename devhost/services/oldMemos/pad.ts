import { AttributePool, type PoolData } from '../../../src/memo2/changeset/attributePool.ts'
import { type AttributedText, applyTo } from '../../../src/memo2/changeset/compose.ts'
import { follow } from '../../../src/memo2/changeset/follow.ts'
import { checked } from '../../../src/memo2/changeset/pack.ts'
import { moveToPool, prepareForWire } from '../../../src/memo2/changeset/wire.ts'

/** A change that a page hands in. It names the revision that it was made to. */
export interface UserChange {
  changeset: string
  apool: PoolData
  baseRev: number
  /** A change that comes twice is taken once. */
  uniqueId?: string
}

/** What the server tells the pages of a memo: a change of somebody, or that it took the page's own. */
export type PadMessage = { padId: string; newRev: number; uniqueId?: string } & (
  | { type: 'accept_commit' }
  | { type: 'new_changes'; changeset: string; apool: PoolData }
)

/** What is stored of a memo. */
export interface StoredPad {
  padId: string
  pool: PoolData
  revisions: { changeset: string; uniqueId?: string }[]
}

const EMPTY: AttributedText = { text: '\n', attribs: '|1+1' }

/** One memo on the server: its text, which grows revision by revision. */
export class Pad {
  readonly padId: string
  private readonly pool: AttributePool
  private readonly revisions: StoredPad['revisions']
  private text: AttributedText

  constructor({ padId, pool, revisions }: StoredPad) {
    this.padId = padId
    this.pool = new AttributePool(pool)
    this.revisions = revisions
    this.text = this.textAt(revisions.length)
  }

  get head(): number {
    return this.revisions.length
  }

  /** Takes a change. Gives all that the sender has not seen yet, its own change as an acknowledgement. */
  commit({ changeset, apool, baseRev, uniqueId }: UserChange): PadMessage[] {
    const isNew = !uniqueId || !this.revisions.some(revision => revision.uniqueId === uniqueId)
    if (isNew) {
      let change = moveToPool(checked(changeset), new AttributePool(apool), this.pool)
      for (const earlier of this.revisions.slice(baseRev)) {
        change = follow(earlier.changeset, change, false, this.pool)
      }
      this.text = applyTo(this.text, change, this.pool)
      this.revisions.push({ changeset: change, uniqueId })
    }
    const isOwn = (revision: number) =>
      uniqueId ? this.revisions[revision - 1].uniqueId === uniqueId : isNew && revision === this.head
    return this.since(baseRev).map(message =>
      isOwn(message.newRev)
        ? { type: 'accept_commit', padId: this.padId, newRev: message.newRev, uniqueId }
        : message,
    )
  }

  /** The changes after a revision. */
  since(revision: number): PadMessage[] {
    return this.revisions.slice(revision).map(({ changeset, uniqueId }, index) => ({
      type: 'new_changes',
      padId: this.padId,
      newRev: revision + index + 1,
      uniqueId,
      ...prepareForWire(changeset, this.pool),
    }))
  }

  /** The memo as the app hands it to a page; with an older revision, for a comparison with it. */
  open(older?: number) {
    const apool = this.pool.toWire()
    return {
      version: 2,
      padId: this.padId,
      headRev: this.head,
      baseRev: this.head,
      atext: this.text,
      apool,
      ...(older !== undefined && { oldAtext: this.textAt(older), oldApool: apool }),
    }
  }

  toStored(): StoredPad {
    return { padId: this.padId, pool: this.pool.toWire(), revisions: this.revisions }
  }

  private textAt(revision: number): AttributedText {
    return this.revisions
      .slice(0, revision)
      .reduce((text, { changeset }) => applyTo(text, changeset, this.pool), EMPTY)
  }
}
