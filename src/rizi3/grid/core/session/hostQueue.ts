import { isRecord } from '../../../../common/isRecord.ts'
import { partialViewWrite } from '../query/viewWrites.ts'
import type { ExternalOp } from './externalMerge.ts'
import type { WireOp } from './wireOp.ts'

/** A queued write in the host's queue. Whatever else the page needs of it travels in `recovery`. */
interface HostQueueOp {
  opId: string
  seq: number
  kind: string
  params: Readonly<Record<string, unknown>>
  createdAt: number
  /** Of a view that exists only on this device. */
  draftId?: string
  /** Writes before it in the same list that have to be uploaded first. */
  dependsOn?: readonly string[]
}

export interface HostQueue {
  ops: readonly HostQueueOp[]
  /** The rest of each write, by opId, for the host to hand back as it was. */
  recovery: Readonly<Record<string, Omit<WireOp, 'opId' | 'seq' | 'kind' | 'params' | 'createdAt'>>>
  /** What a write needs that isn't in the list. */
  unresolvedDependencies?: Readonly<Record<string, readonly string[]>>
}

/** Begins the reference to a view that exists only on this device. */
const LOCAL = 'local:'

/** Queued writes as the host's upload queue reads them, in their order. */
export function toHostQueueOps(wireOps: readonly WireOp[]): HostQueue {
  const seen = new Set<string>()
  const made = new Set<string>()
  const ops: HostQueueOp[] = []
  const recovery: Record<string, HostQueue['recovery'][string]> = {}
  const unresolved: Record<string, readonly string[]> = {}
  for (const { opId, seq, kind, params: given, createdAt, ...others } of wireOps) {
    recovery[opId] = others
    const { request } = others
    const body = request.kind === 'view/config' ? partialViewWrite(request.body) : given
    const { tableId: _t, clientId: _c, opId: _o, __databaseTableId: _d, ...params } = body as typeof given
    const dependencies = others.dependencies ?? []
    const dependsOn = dependencies.filter(id => seen.has(id))
    const targets = [params.viewId, ...(Array.isArray(params.viewIds) ? params.viewIds : [])]
    const drafts = targets.flatMap(id =>
      typeof id === 'string' && id.startsWith(LOCAL) ? id.slice(LOCAL.length) : [],
    )
    const isNewView = kind === 'view/create' || kind === 'view/duplicate'
    const draftId =
      isNewView && others.viewId?.startsWith(LOCAL) ? others.viewId.slice(LOCAL.length) : undefined
    const missing = new Set([
      ...dependencies.filter(id => !seen.has(id)),
      ...drafts.filter(id => !made.has(id) && id !== draftId).map(id => `draft:${id}`),
    ])
    if (missing.size) unresolved[opId] = [...missing]
    seen.add(opId)
    if (draftId !== undefined) made.add(draftId)
    ops.push({
      opId,
      seq,
      kind: kind === 'view/rename' ? 'view/update' : kind,
      params,
      createdAt,
      ...(draftId !== undefined && { draftId }),
      ...(dependsOn.length && { dependsOn }),
    })
  }
  return { ops, recovery, ...(Object.keys(unresolved).length && { unresolvedDependencies: unresolved }) }
}

/**
 * The writes in the host's own copies of a table's queue, each once and in their order. An operation's own status is newer
 * than the one that it was handed over with, and "uploaded" wins over every other.
 */
export function fromHostQueue(queues: readonly unknown[]): ExternalOp[] {
  const found = new Map<string, ExternalOp>()
  for (const queue of queues) {
    const { ops, recovery } = queue as { ops?: unknown; recovery?: unknown }
    for (const op of Array.isArray(ops) ? ops : []) {
      if (!isRecord(op) || typeof op.opId !== 'string' || !op.opId) continue
      const extras = isRecord(recovery) ? recovery[op.opId] : undefined
      const { status = 'pending' } = { ...(isRecord(extras) && extras), ...op }
      const whole = { ...op, ...(isRecord(extras) && extras), opId: op.opId, status } as ExternalOp
      const known = found.get(op.opId)
      found.set(op.opId, status === 'uploaded' ? { ...known, ...whole } : { ...whole, ...known })
    }
  }
  return [...found.values()].sort((a, b) => (a.seq ?? 0) - (b.seq ?? 0))
}
