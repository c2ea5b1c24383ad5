import { createEmitter } from '../../../../common/createEmitter.ts'
import { randomId } from '../../../../common/randomId.ts'
import {
  type AttachmentServices,
  attachmentOnline,
  attachments,
  type CellAddress,
  type CellValue,
  type GridAttachment,
  isAttachmentValue,
  t,
} from '../../core/index.ts'
import { requestAttachmentRepaint } from '../cells/imageCache.ts'

export interface AttachmentCellContext extends CellAddress {
  /** The cell's value when it was opened. */
  current: CellValue
  getCurrent?(): CellValue
  readonly?: boolean
  /** Whether the cell is there and may be written. */
  canEdit?(): boolean
  onSubmit(value: GridAttachment[]): Promise<void> | void
}

/** A cell that can be followed. */
export interface WatchedCell extends AttachmentCellContext {
  getCurrent(): CellValue
  canEdit(): boolean
  subscribe(listener: () => void): () => void
}

export interface UploadTask {
  readonly id: string
  readonly file: File
  readonly status: 'queued' | 'uploading' | 'error'
  /** In per cent. */
  readonly progress: number
  readonly error?: string
  /** The stored file, which only has to be put into the cell. */
  readonly uploaded?: GridAttachment
  readonly abort: AbortController
}

type AttachmentController = ReturnType<typeof createAttachmentController>

const AT_ONCE = 3

/** Changes the files of one cell, and keeps what is being uploaded into it. */
export function createAttachmentController(first: AttachmentCellContext, services: AttachmentServices) {
  const { emit, subscribe } = createEmitter()
  let context = first
  let value = first.current
  let tasks: readonly UploadTask[] = []
  let uploading = 0
  let openPanels = 0
  let isOver = false
  let committed: Promise<void> = Promise.resolve()

  const raw = () => (context.getCurrent ? context.getCurrent() : value)
  const current = () => attachments(raw())
  const isEditable = () =>
    !isOver &&
    isAttachmentValue(raw()) &&
    !context.readonly &&
    attachmentOnline() &&
    context.canEdit?.() !== false

  function changed() {
    emit()
    requestAttachmentRepaint()
  }

  function setTasks(next: readonly UploadTask[]) {
    tasks = next
    changed()
  }

  const patch = (id: string, change: Partial<UploadTask>) =>
    setTasks(tasks.map(task => (task.id === id ? { ...task, ...change } : task)))

  /** Changes the list that the cell holds when its turn comes, so that files that arrive together all stay. */
  function commit(change: (files: GridAttachment[]) => GridAttachment[]): Promise<void> {
    const turn = committed.then(async () => {
      if (!isEditable()) throw new Error(t('memo.database.attachment.unavailable'))
      const before = current()
      const next = change(before)
      if (next === before) return
      if (next.length > services.maxFiles) throw limitError()
      await context.onSubmit(next)
      value = next
      changed()
    })
    committed = turn.catch(() => {})
    return turn
  }

  const limitError = () => new Error(t('memo.database.attachment.limit', { count: services.maxFiles }))

  function pump() {
    while (uploading < AT_ONCE) {
      const next = tasks.find(task => task.status === 'queued')
      if (!next) return
      uploading++
      patch(next.id, { status: 'uploading' })
      void run(next).finally(() => {
        uploading--
        pump()
      })
    }
  }

  async function run({ id, file, uploaded: known, abort: { signal } }: UploadTask) {
    const { tableId, rowId, fieldId } = context
    const onProgress = (percent: number) => patch(id, { progress: Math.min(Math.max(percent, 0), 100) })
    try {
      const answer = known ?? (await services.upload(file, { tableId, rowId, fieldId, signal, onProgress }))
      if (signal.aborted) return
      const [uploaded] = attachments([answer])
      if (!uploaded) throw new Error(t('memo.database.attachment.uploadFailed'))
      patch(id, { uploaded })
      await commit(files => {
        if (signal.aborted) throw new Error(t('memo.database.attachment.unavailable'))
        return files.some(each => each.fileId === uploaded.fileId) ? files : [...files, uploaded]
      })
      setTasks(tasks.filter(task => task.id !== id))
    } catch (error) {
      if (signal.aborted) return
      const reason = error instanceof Error && error.message
      patch(id, { status: 'error', error: reason || t('memo.database.attachment.uploadFailed') })
    }
  }

  return {
    subscribe,
    tasks: () => tasks,
    current,
    isEditable,
    isPanelOpen: () => openPanels > 0,
    isIdle: () => !tasks.length && !openPanels,
    /** The cell is reached another way from now on. */
    attach(next: AttachmentCellContext) {
      context = next
      value = next.current
    },
    /** Counts a panel that shows the cell, until the returned function is called. */
    mountPanel(): () => void {
      openPanels++
      changed()
      return () => {
        openPanels--
        changed()
      }
    },
    commit,
    /** Uploads files into the cell: all or, with an error that says why, none. */
    add(files: readonly File[]) {
      const { unavailableReason, maxFiles, maxFileSize } = services
      if (unavailableReason) throw new Error(t(unavailableReason))
      if (!isEditable()) throw new Error(t('memo.database.attachment.unavailable'))
      if (files.length + current().length + tasks.length > maxFiles) throw limitError()
      if (files.some(file => file.size > maxFileSize)) {
        const size = Math.round(maxFileSize / 1024 / 1024)
        throw new Error(t('memo.database.attachment.size', { size }))
      }
      setTasks([
        ...tasks,
        ...files.map(file => ({
          id: randomId(),
          file,
          status: 'queued' as const,
          progress: 0,
          abort: new AbortController(),
        })),
      ])
      pump()
    },
    retry(id: string) {
      if (!isEditable() || !tasks.some(task => task.id === id && task.status === 'error')) return
      patch(id, { status: 'queued', error: undefined, abort: new AbortController() })
      pump()
    },
    cancel(id: string) {
      tasks.find(task => task.id === id)?.abort.abort()
      setTasks(tasks.filter(task => task.id !== id))
    },
    dispose() {
      isOver = true
      for (const task of tasks) task.abort.abort()
      setTasks([])
    },
  }
}

const controllers = new WeakMap<AttachmentServices, Map<string, AttachmentController>>()

const keyOf = ({ tableId, rowId, fieldId }: CellAddress) => JSON.stringify([tableId, rowId, fieldId])

/** The cell's controller, if files are uploaded into it or a panel shows it. */
export const findAttachmentController = (cell: CellAddress, services: AttachmentServices) =>
  controllers.get(services)?.get(keyOf(cell))

/** The controller of a cell: the same one for as long as it has something to do. */
export function attachmentController(
  context: AttachmentCellContext,
  services: AttachmentServices,
): AttachmentController {
  const known = findAttachmentController(context, services)
  known?.attach(context)
  if (known) return known
  const all = controllers.get(services) ?? new Map<string, AttachmentController>()
  controllers.set(services, all)
  const controller = createAttachmentController(context, services)
  all.set(keyOf(context), controller)
  controller.subscribe(() => {
    if (controller.isIdle()) all.delete(keyOf(context))
  })
  return controller
}
