import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, Selection } from '@tiptap/pm/state'
import { yUndoPluginKey } from '@tiptap/y-tiptap'
import type { UndoManager } from 'yjs'
import { createEmitter } from '../../../common/createEmitter.ts'
import { randomId } from '../../../common/randomId.ts'
import { createBlockId } from '../../editing/blockIds.ts'
import { holdCaretInSight } from '../../editing/view/scrollToPlace.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { insertWithBlock } from '../../editing/yjs/insertWithBlock.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { translate } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { showToast } from '../../ui/overlays/showToast.ts'
import { deleteBlocks } from '../actions/blockRange.ts'
import { mediaNode } from '../files/insertMedia.ts'
import { claimPlaceholder, releasePlaceholder } from './claimPlaceholder.ts'
import { createFileUpload, type FileUpload, type FileUploadOptions } from './fileUpload.ts'
import { onFileUploadProgress, onFileUploadStart, onUploadResult, requestFileSelect } from './hostUploads.ts'
import { MAX_UPLOAD_SIZE } from './maxUploadSize.ts'
import { FileRefusal } from './uploadImageFile.ts'

export interface PlaceholderAttributes {
  /** File types, as a file field takes them. */
  accept: string
  limit: number
  /** In bytes; 0 stands for the usual limit. */
  maxSize: number
  fileId: string | null
  /** The host reports its uploads under it. */
  nodeId: string | null
  /** Where the host fetches the picture from. */
  url: string | null
}

/** The uploads of this page by node id. They wait here while their placeholder is out of reach. */
const uploads = new Map<string, FileUpload>()
/** The last block that an upload has become, by node id. Files that the host reports later go behind it. */
const lastBlocks = new Map<string, string>()
/** The node ids for which the user chose nothing in the host. */
const dismissed = new Set<string>()
const changes = createEmitter()
/** What to ask the host for once a placeholder is in the page, by node id. */
const requests = new Map<string, () => void>()
/** The undo steps that inserted placeholders, by node id. */
const insertions = new Map<string, UndoManager['undoStack'][number] | undefined>()
/** The node ids for which this page has asked the host by itself. */
const requested = new Set<string>()

/** Calls `request` when the placeholder has come into the page and hears of the host's uploads. */
export function requestForPlaceholder(nodeId: string, request: () => void) {
  requests.set(nodeId, request)
  requested.add(nodeId)
}

export const isRequestedHere = (nodeId: string): boolean => requested.has(nodeId)

/** The upload that a placeholder stands for. */
export function placeholderUpload(
  { nodeId, limit, maxSize }: PlaceholderAttributes,
  send: FileUploadOptions['upload'],
): FileUpload {
  const known = uploads.get(nodeId ?? '')
  if (known) return known
  const upload = createFileUpload({
    limit,
    maxSize: maxSize || MAX_UPLOAD_SIZE,
    upload: send,
    onError(error) {
      console.error('Upload failed:', error)
      // One that failed on its way says so in its place.
      if (error instanceof FileRefusal) showToast(explainRefusal(error), 'error')
    },
  })
  if (!nodeId) return upload
  uploads.set(nodeId, upload)
  upload.subscribe(changes.emit)
  onFileUploadStart(nodeId, upload.hear)
  onFileUploadProgress(nodeId, upload.hear)
  onUploadResult(nodeId, notice => {
    if (notice.status !== 'cancelled') return upload.hear(notice)
    upload.removeFileItem(notice.fileId)
    if (!upload.getItems().length) dismissed.add(nodeId)
    changes.emit()
  })
  const request = requests.get(nodeId)
  if (request) setTimeout(request)
  requests.delete(nodeId)
  return upload
}

function explainRefusal({ reason }: FileRefusal): string {
  if ('limit' in reason) return translate('memo.upload.too.many', { count: reason.limit })
  return translate('memo.upload.too.large', { size: Math.round((reason.maxSize / 1024 / 1024) * 10) / 10 })
}

/** Lets the user choose the files of a placeholder. Without any, it goes away again. */
export function chooseFiles(editor: Editor, attributes: PlaceholderAttributes, upload: FileUpload) {
  const { accept, limit, maxSize, nodeId } = attributes
  claimPlaceholder(editor, nodeId)
  if (Platform.isApp()) {
    requestFileSelect({ nodeId: nodeId ?? '', accept, limit, multiple: limit !== 1, maxSize })
    return
  }
  const field = document.createElement('input')
  Object.assign(field, { type: 'file', accept, multiple: limit !== 1 })
  field.onchange = () => void upload.uploadFiles([...(field.files ?? [])])
  field.oncancel = () => {
    if (!upload.getItems().length) dismissPlaceholder(editor, nodeId)
  }
  field.click()
}

/** Puts the cards of files that have arrived in the place of their placeholder. */
export function placeUploads(editor: Editor): Plugin {
  let isPlacing = false

  function place() {
    if (isPlacing || editor.isDestroyed || !editor.isEditable || editor.view.composing) return
    isPlacing = true
    for (const [nodeId, upload] of uploads) placeUpload(editor, nodeId, upload)
    isPlacing = false
  }

  return new Plugin({
    view() {
      // Never inside of the change that the editor or the host is in the middle of.
      const later = () => queueMicrotask(place)
      const leave = changes.subscribe(later)
      return {
        update() {
          if ([...uploads.values()].some(upload => upload.getItems().length)) later()
        },
        destroy: leave,
      }
    },
  })
}

function placeUpload(editor: Editor, nodeId: string, upload: FileUpload) {
  const items = upload.getItems()
  if (!items.length && dismissed.delete(nodeId)) return dismissPlaceholder(editor, nodeId)
  if (!items.length || items.some(({ status }) => status === 'uploading')) return
  const arrived = items.filter(({ uploaded }) => uploaded)
  const { state, schema } = editor
  const placeholder = findPlaceholder(state.doc, nodeId)
  const last = findBlock(state.doc, lastBlocks.get(nodeId) ?? '')
  const source = placeholder ?? last?.position
  if (!arrived.length || source === undefined) return

  const blocks = arrived.map(({ uploaded }) => {
    const { type, attrs } = mediaNode(uploaded!)
    return schema.nodes[type!].create({ ...attrs, id: createBlockId() })
  })
  lastBlocks.set(nodeId, blocks.at(-1)!.attrs.id)
  holdCaretInSight(editor.view)
  // What failed stays in sight.
  const isDone = arrived.length === items.length
  const from = placeholder ?? source + last!.node.nodeSize
  // In one step: a comment on the placeholder, and on what that has replaced, stays with the file.
  const to = placeholder !== null && isDone ? from + 1 : from
  insertWithBlock(editor, source, state.tr.replaceWith(from, to, blocks))
  for (const { id } of arrived) upload.removeFileItem(id)
  if (isDone) releasePlaceholder(editor, nodeId)
}

/** Puts a block in the place of a placeholder whose uploads have failed. */
export function replacePlaceholder(editor: Editor, nodeId: string, block: Node) {
  const position = editor.isDestroyed || !editor.isEditable ? null : findPlaceholder(editor.state.doc, nodeId)
  if (position === null) return
  uploads.get(nodeId)?.clearAllFiles()
  insertWithBlock(editor, position, editor.state.tr.replaceWith(position, position + 1, block))
  releasePlaceholder(editor, nodeId)
}

/** Inserts a placeholder as an undo step of its own, which is taken back if the user chooses no file. */
export function insertPlaceholder(editor: Editor, attributes: Partial<PlaceholderAttributes>) {
  const nodeId = randomId()
  asOneUndoStep(editor, () =>
    editor
      .chain()
      .focus()
      .setImageUploadNode({ ...attributes, nodeId })
      .run(),
  )
  insertions.set(nodeId, historyOf(editor)?.undoStack.at(-1))
}

/** Takes away a placeholder without files, and the line below that came with it unless something has been done since. */
export function dismissPlaceholder(editor: Editor, nodeId: string | null) {
  const history = historyOf(editor)
  const insertion = insertions.get(nodeId ?? '')
  if (insertion && editor.isEditable && history?.undoStack.at(-1) === insertion) {
    const place = findPlaceholder(editor.state.doc, nodeId!)
    editor.commands.undo()
    history.clear(false, true)
    // Undo restores a caret between two blocks at the start of the lower one.
    const { tr, selection } = editor.state
    if (selection.$from.parent.content.size && selection.from - 1 === place)
      editor.view.dispatch(tr.setSelection(Selection.near(tr.doc.resolve(place), -1)))
  }
  removePlaceholder(editor, nodeId)
}

const historyOf = ({ state }: Editor): UndoManager | undefined => yUndoPluginKey.getState(state)?.undoManager

export function removePlaceholder(editor: Editor, nodeId: string | null) {
  releasePlaceholder(editor, nodeId)
  const position = nodeId && editor.isEditable ? findPlaceholder(editor.state.doc, nodeId) : null
  if (typeof position !== 'number') return
  const transaction = deleteBlocks(editor.state.tr, { from: position, to: position + 1 })
  editor.view.dispatch(transaction.setMeta('addToHistory', false))
}

export function findPlaceholder(doc: Node, nodeId: string): number | null {
  let found: number | null = null
  doc.descendants((node, position) => {
    if (node.type.name === 'imageUpload' && node.attrs.nodeId === nodeId) found ??= position
    return found === null && !node.isTextblock
  })
  return found
}
