/*
 * Keeps the writes that pages hand over in one queue per table and uploads them one at a time, in
 * the order in which they came for that table. A write starts as handed off and ends as uploaded
 * or failed, and `send` carries the outcomes back by table. Runs are chained on a single promise,
 * so two never overlap; taking writes and resuming both add a run to that chain.
 */
import { GRID_API, type GridOperation, isTerminalCode } from '../../../src/rizi3/grid/core/model/contract.ts'
import type { HostQueue } from '../../../src/rizi3/grid/core/session/hostQueue.ts'
import type { Send } from '../../feature.ts'
import type { Person } from '../../people.ts'
import { requestServer } from '../requestServer.ts'

/** What a page says when the app takes its writes over. */
export interface HandedOff extends HostQueue {
  tableId: string
  localTableId?: string
  clientId?: string
  applyTableId?: string | null
  blocked?: string
}

interface Upload {
  op: HostQueue['ops'][number]
  status: 'handedOff' | 'uploaded' | 'failed'
}

interface TableQueue extends Omit<HandedOff, 'ops'> {
  uploads: Upload[]
}

interface Answer {
  code: number
  data: unknown
}

/** The server's answer to a write. What it can't take now is sent again. */
export async function uploadWrite(person: Person, url: string, data: unknown): Promise<Answer> {
  // Ends only with code 0 or a terminal code; any other answer waits a second and goes round
  // again. A request that throws leaves the loop, and the write stays handed off for a later run.
  for (;;) {
    const answer = (await requestServer(person, { url, method: 'POST', data })) as Answer
    if (answer.code === 0 || isTerminalCode(answer.code)) return answer
    await new Promise(passed => setTimeout(passed, 1000))
  }
}

/** The app's own upload queue: it takes writes from pages, brings them to the server and says what became of them. */
export function createUploadQueue() {
  const queues = new Map<string, TableQueue>()
  let isHeld = false
  let running = Promise.resolve()

  function upload(person: Person, queue: TableQueue, { op }: Upload): Promise<Answer> {
    // The server gets `applyTableId` as its table, while `tableId` stays the key of the queue.
    // Fields after the spread win over equal names in `op.params`.
    const { applyTableId: tableId, clientId, recovery } = queue
    // The operation's kind stands only in its recovery entry, so an op without one throws here.
    const { kind } = recovery[op.opId].request
    const data = { ...op.params, tableId, clientId, opId: op.opId }
    return uploadWrite(person, GRID_API[kind as GridOperation], data)
  }

  async function work(person: Person, send: Send) {
    for (const queue of queues.values()) {
      const results = []
      for (const each of queue.uploads.filter(({ status }) => status === 'handedOff')) {
        // Checked before each upload: a hold lets the request under way finish and stops the next.
        if (isHeld) return
        const { code, data } = await upload(person, queue, each)
        each.status = code === 0 ? 'uploaded' : 'failed'
        results.push({ opId: each.op.opId, outcome: code === 0 ? 'success' : 'failed', code, data })
      }
      if (results.length) send('editor.grid.queue.settle', { tableId: queue.tableId, results })
    }
  }

  return {
    take(person: Person, { ops, ...rest }: HandedOff, send: Send) {
      const known = queues.get(rest.tableId)
      const recovery = { ...known?.recovery, ...rest.recovery }
      const uploads = ops.map((op): Upload => ({ op, status: 'handedOff' }))
      // Earlier uploads are carried over as the same objects, so a run still busy with the
      // replaced queue marks them here too.
      queues.set(rest.tableId, { ...rest, recovery, uploads: [...(known?.uploads ?? []), ...uploads] })
      this.resume(person, send)
    },
    hold(isOn: boolean) {
      isHeld = isOn
    },
    resume(person: Person, send: Send) {
      // The catch keeps the chain resolved; without it one failure would stop all later runs.
      running = running.then(() => work(person, send)).catch(error => console.warn('Upload queue', error))
    },
    /** As a page finds it in its configuration. */
    copy: () =>
      [...queues.values()].map(({ uploads, ...queue }) => ({
        ...queue,
        ops: uploads.map(({ op, status }) => ({ ...op, status })),
      })),
  }
}
