import type { WorkerOperations, WorkerReply } from './recordingWorker.ts'
import RecordingWorker from './recordingWorker.ts?worker&inline'

type Argument<Op extends keyof WorkerOperations> =
  Parameters<WorkerOperations[Op]> extends [infer Value] ? Value : Record<never, never>
type Result<Op extends keyof WorkerOperations> = Awaited<ReturnType<WorkerOperations[Op]>>

/** These may take long with many or large recordings, and say nothing of the worker's health when they do. */
const LONG: readonly (keyof WorkerOperations)[] = ['list', 'readFile', 'discardRecording']
const WAIT = 10_000
const LONG_WAIT = 60_000

let worker: Worker | undefined
let lastId = 0
/** Why nothing is sent to the worker any more. */
let tripped: string | null = null
const pending = new Map<number, { resolve(data: unknown): void; reject(error: Error): void }>()

function getOpfsWorker(): Worker {
  if (worker) return worker
  worker = new RecordingWorker({ name: 'orvik-recordings' })
  worker.onmessage = ({ data }: MessageEvent<WorkerReply>) => {
    const request = pending.get(data.id)
    pending.delete(data.id)
    if (data.ok) request?.resolve(data.data)
    else request?.reject(new Error(data.error || 'OPFS worker 未知错误'))
  }
  worker.onerror = ({ message }) => trip(`OPFS worker 错误: ${message || 'unknown'}`)
  worker.onmessageerror = () => trip('OPFS worker 消息反序列化失败')
  return worker
}

/** A worker that has failed once is left alone: the sound is still in memory, and waiting for it would hold up the stop. */
function trip(reason: string) {
  tripped = reason
  for (const { reject } of pending.values()) reject(new Error(reason))
  pending.clear()
}

/** Has the worker do something with the recordings on this device. */
export function callOpfsWorker<Op extends keyof WorkerOperations>(
  op: Op,
  argument: Argument<Op>,
  transfer: Transferable[] = [],
): Promise<Result<Op>> {
  if (tripped) return Promise.reject(new Error('OPFS 通道已熔断'))
  const id = ++lastId
  return new Promise((resolve, reject) => {
    const isLong = LONG.includes(op)
    const timer = setTimeout(
      () => {
        pending.delete(id)
        const message = `OPFS worker 超时未响应（op=${op}）`
        if (!isLong) trip(message)
        reject(new Error(message))
      },
      isLong ? LONG_WAIT : WAIT,
    )
    pending.set(id, {
      resolve(data) {
        clearTimeout(timer)
        resolve(data as Result<Op>)
      },
      reject(error) {
        clearTimeout(timer)
        reject(error)
      },
    })
    try {
      getOpfsWorker().postMessage({ ...(argument as object), op, id }, transfer)
    } catch (error) {
      pending.delete(id)
      clearTimeout(timer)
      reject(error)
    }
  })
}
