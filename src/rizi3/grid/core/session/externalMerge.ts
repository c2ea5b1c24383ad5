import type { JournalEntry } from '../model/journalEntry.ts'
import type { GridRequest } from '../model/request.ts'
import type { StoredViewWork } from '../model/viewIntent.ts'

/** A write as the host's own queue gives it back. */
export interface ExternalOp extends Partial<Omit<JournalEntry, 'status' | 'opId' | 'request'>> {
  opId: string
  /** "uploaded", "handedOff", "failed" or another word of the host's. */
  status: string
  /** Missing when the host didn't keep it. */
  request?: GridRequest
  /** The server's answer to an uploaded view operation. */
  data?: unknown
  viewState?: StoredViewWork
}

interface MergePlan {
  /** Uploaded by the host, and still in the journal. */
  drop: string[]
  /** Known only to the host. */
  adopt: ExternalOp[]
  /** Without a request nobody here can send them. */
  incomplete: string[]
  /** Changes of columns stay with the host. */
  structural: string[]
}

/** What the journal has to take from the host's queue. The first mention of a write counts. */
export function planExternalMerge(
  entries: readonly JournalEntry[],
  externalOps: readonly ExternalOp[],
): MergePlan {
  const plan: MergePlan = { drop: [], adopt: [], incomplete: [], structural: [] }
  const known = new Map(entries.map(entry => [entry.opId, entry]))
  const seen = new Set<string>()
  for (const op of externalOps) {
    if (!op.opId || seen.has(op.opId)) continue
    seen.add(op.opId)
    const entry = known.get(op.opId)
    if (op.status === 'uploaded') {
      if (entry && !entry.view) plan.drop.push(op.opId)
    } else if (entry) {
      // It is here already.
    } else if (!op.request) plan.incomplete.push(op.opId)
    else if (op.request.kind.startsWith('field/')) plan.structural.push(op.opId)
    else plan.adopt.push(op)
  }
  return plan
}
