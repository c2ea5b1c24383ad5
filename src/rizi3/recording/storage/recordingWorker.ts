import {
  byNumber,
  FILES,
  isRecordingDir,
  RECORDINGS_ROOT,
  type RecordingOwner,
  type RecordingSessionMeta,
  SEGMENT_FILE,
  type StoredRecording,
} from './recordingFiles.ts'

/** What the page can have this worker do. It alone may write to the file store without a copy of the file each time. */
const operations = {
  async saveMeta({ dir, meta }: { dir: string; meta: RecordingSessionMeta }) {
    await writeMeta(await directoryOf(dir, true), meta)
  },

  async appendChunk({ dir, file, bytes }: { dir: string; file: string; bytes: ArrayBuffer }) {
    const path = `${dir}/${file}`
    if (segment?.path !== path) {
      await closeSegment()
      const handle = await (await directoryOf(dir, true)).getFileHandle(file, { create: true })
      segment = { path, access: await (handle as SyncFileHandle).createSyncAccessHandle() }
    }
    const { access } = segment
    const written = access.write(new Uint8Array(bytes), { at: await access.getSize() })
    if (written < bytes.byteLength) throw new Error('The device is full')
    await access.flush()
  },

  /** Ends a recording: closes its file, then notes how it stands. */
  async finish({ dir, meta }: { dir: string; meta: RecordingSessionMeta }) {
    await closeSegment()
    await writeMeta(await directoryOf(dir, true), meta)
  },

  async list(): Promise<StoredRecording[]> {
    const root = await rootDirectory(true)
    const names: string[] = []
    for await (const name of (root as IterableDirectory).keys()) if (isRecordingDir(name)) names.push(name)
    // Another tab may be deleting one of them.
    const found = await Promise.all(names.sort(byNumber).map(name => describe(name).catch(() => null)))
    return found.filter(recording => recording !== null)
  },

  async readFile({ dir, name }: { dir: string; name: string }) {
    const directory = await directoryOf(dir)
    const file = await (await directory.getFileHandle(name)).getFile()
    return { file, owner: (await identify(directory)).owner }
  },

  async discardRecording({ dir }: { dir: string }) {
    if (segment?.path.startsWith(`${dir}/`)) await closeSegment()
    const root = await rootDirectory()
    await root.removeEntry(dir, { recursive: true }).catch(error => {
      if (error.name !== 'NotFoundError') throw error
    })
  },
}

export type WorkerOperations = typeof operations
type WorkerRequest = { id: number; op: keyof WorkerOperations }
export type WorkerReply = { id: number; ok: boolean; data?: unknown; error?: string }

/** The file that is being recorded into. */
let segment: { path: string; access: SyncAccess } | null = null

/** In Safari before 16.4 and Chromium before 108, all but `write` return a promise. */
interface SyncAccess {
  write(bytes: Uint8Array, options: { at: number }): number
  getSize(): number | Promise<number>
  truncate(size: number): void | Promise<void>
  flush(): void | Promise<void>
  close(): void | Promise<void>
}
type SyncFileHandle = FileSystemFileHandle & { createSyncAccessHandle(): Promise<SyncAccess> }
type IterableDirectory = FileSystemDirectoryHandle & { keys(): AsyncIterable<string> }

async function closeSegment() {
  const access = segment?.access
  segment = null
  await access?.close()
}

async function rootDirectory(create = false): Promise<FileSystemDirectoryHandle> {
  return (await navigator.storage.getDirectory()).getDirectoryHandle(RECORDINGS_ROOT, { create })
}

async function directoryOf(dir: string, create = false): Promise<FileSystemDirectoryHandle> {
  if (!isRecordingDir(dir)) throw new Error('Invalid recording directory')
  return (await rootDirectory(create)).getDirectoryHandle(dir, { create })
}

async function writeText(directory: FileSystemDirectoryHandle, file: string, text: string) {
  const handle = (await directory.getFileHandle(file, { create: true })) as SyncFileHandle
  const access = await handle.createSyncAccessHandle()
  try {
    const bytes = new TextEncoder().encode(text)
    access.write(bytes, { at: 0 })
    await access.truncate(bytes.length)
    await access.flush()
  } finally {
    await access.close()
  }
}

async function readJson<Value>(directory: FileSystemDirectoryHandle, file: string): Promise<Value | null> {
  try {
    return JSON.parse(await (await (await directory.getFileHandle(file)).getFile()).text()) as Value
  } catch {
    return null
  }
}

type NumberedMeta = { edition: number; meta: RecordingSessionMeta }

async function readMeta(directory: FileSystemDirectoryHandle): Promise<NumberedMeta | null> {
  const all = await Promise.all(FILES.recovery.map(file => readJson<NumberedMeta>(directory, file)))
  return all.reduce((newest, each) => ((each?.edition ?? 0) > (newest?.edition ?? 0) ? each : newest), null)
}

async function writeMeta(directory: FileSystemDirectoryHandle, meta: RecordingSessionMeta) {
  const edition = ((await readMeta(directory))?.edition ?? 0) + 1
  const text = JSON.stringify({ edition, meta } satisfies NumberedMeta)
  await writeText(directory, FILES.recovery[edition % 2], text)
}

async function identify(directory: FileSystemDirectoryHandle) {
  const meta = (await readMeta(directory))?.meta ?? null
  return { meta, owner: meta ?? (await readJson<RecordingOwner>(directory, FILES.owner)) }
}

async function describe(dir: string): Promise<StoredRecording> {
  const directory = await directoryOf(dir)
  const files: StoredRecording['files'] = []
  let endedAt = 0
  for await (const name of (directory as IterableDirectory).keys()) {
    if (!SEGMENT_FILE.test(name)) continue
    const { size, lastModified } = await (await directory.getFileHandle(name)).getFile()
    if (size) files.push({ name, size })
    endedAt = Math.max(endedAt, lastModified)
  }
  files.sort((one, other) => byNumber(one.name, other.name))
  return { dir, files, endedAt, ...(await identify(directory)) }
}

/** One after the other: a file can be open only once. */
let queue = Promise.resolve()

self.onmessage = ({ data }: MessageEvent<WorkerRequest>) => {
  queue = queue.then(async () => {
    const reply = await answer(data)
    ;(self as unknown as Worker).postMessage(reply)
  })
}

async function answer(request: WorkerRequest): Promise<WorkerReply> {
  try {
    const data = await operations[request.op](request as never)
    return { id: request.id, ok: true, data }
  } catch (error) {
    return { id: request.id, ok: false, error: error instanceof Error ? error.message : String(error) }
  }
}
