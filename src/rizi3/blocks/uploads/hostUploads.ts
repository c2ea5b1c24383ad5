import { getOrAdd } from '../../../common/getOrAdd.ts'
import { isRecord } from '../../../common/isRecord.ts'
import { randomId } from '../../../common/randomId.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getSubAppName } from '../../shell/container.ts'

/** The host stores all files. It reports each upload under the node id and the file id of the request. */
interface FileRequest {
  /** What waits for the files: a placeholder in a memo, or the input of a comment. */
  nodeId?: string
  fileId?: string
  /** File types, as a file field takes them. Empty for any. */
  accept?: string
  /** How many files, at most. */
  limit?: number
  multiple?: boolean
  /** In bytes. */
  maxSize?: number
}

export interface FileDropRequest extends FileRequest {
  files: readonly File[]
  /** With "url", the host fetches the file from there. */
  source: 'file' | 'url'
  url?: string
  fileName?: string
}

/** What the host says of one file that it uploads. */
export interface HostUploadNotice {
  /** That of the request. One request may bring several files: each has a `fileId` of its own. */
  nodeId?: string
  fileId: string
  /** In per cent. */
  progress?: number
  /** At the end: "success", "cancelled" when the user chose no file, or anything else for a failure. */
  status?: string
  url?: string
  fileName?: string
  fileSize?: number
  /** A word such as "image", or the host's number for it. */
  type?: string | number
  fileType?: string | number
  thumbnailUrl?: string
  error?: string
}

const NOTICES = ['HostFileUploadStart', 'HostFileUploadProgress', 'HostFileUploadResult'] as const
type NoticeName = (typeof NOTICES)[number]

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** Has the host let the user choose files, and upload them. */
    EditorRequestFileSelect: FileRequest & { fileId: string; _source: string }
    /** Has the host upload these files, or fetch one from the web. */
    EditorRequestFileDrop: FileDropRequest & { fileId: string; _source: string }
  }
  interface ToPage {
    /** The upload of a file has begun. Without these notices no file arrives in a memo. */
    HostFileUploadStart: HostUploadNotice
    HostFileUploadProgress: HostUploadNotice
    /** The upload is over: `status` says how, and `url` where the file is. */
    HostFileUploadResult: HostUploadNotice
  }
}

/** Has the host let the user choose files. Answers with the id of the request. */
export function requestFileSelect(request: FileRequest): string {
  const sent = identified(request)
  const { limit, nodeId, fileId, _source } = sent
  console.log('[CMT-FILE-LIMIT][rizi3]', { limit, nodeId, fileId, _source })
  hostBus.emit('EditorRequestFileSelect', sent)
  return fileId
}

/** Has the host upload these files, or fetch one from the web. Answers with the id of the request. */
export function requestFileDrop(request: FileDropRequest): string {
  const sent = identified(request)
  hostBus.emit('EditorRequestFileDrop', sent)
  return sent.fileId
}

function identified<Request extends FileRequest>(request: Request) {
  return { ...request, fileId: request.fileId || randomId(), _source: getSubAppName() ?? '' }
}

type NoticeListener = (notice: HostUploadNotice) => void

const listeners = new Map<string, Set<NoticeListener>>()
let isListening = false

/** Each calls back for the files that the host uploads under a node id, until the returned function is called. */
export const onFileUploadStart = listenFor('HostFileUploadStart')
export const onFileUploadProgress = listenFor('HostFileUploadProgress')
export const onUploadResult = listenFor('HostFileUploadResult')

function listenFor(name: NoticeName) {
  return (nodeId: string, listener: NoticeListener): (() => void) => {
    listenToHost()
    const key = `${name} ${nodeId}`
    const ofNode = getOrAdd(listeners, key, () => new Set())
    ofNode.add(listener)
    return () => {
      ofNode.delete(listener)
      if (!ofNode.size) listeners.delete(key)
    }
  }
}

/** Once for the page: an upload lasts longer than whoever began it. */
function listenToHost() {
  if (isListening) return
  isListening = true
  for (const name of NOTICES) {
    hostBus.on(name, notice => {
      if (!isRecord(notice) || typeof notice.fileId !== 'string') return
      for (const listener of [...(listeners.get(`${name} ${notice.nodeId}`) ?? [])]) listener(notice)
    })
  }
}
