import { type Editor, Extension } from '@tiptap/core'
import { Fragment, Slice } from '@tiptap/pm/model'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { dropPoint } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'
import { randomId } from '../../../common/randomId.ts'
import { claimPlaceholder } from '../../blocks/uploads/claimPlaceholder.ts'
import { requestFileDrop } from '../../blocks/uploads/hostUploads.ts'
import { MAX_UPLOAD_SIZE } from '../../blocks/uploads/maxUploadSize.ts'
import { leaveSelection } from '../../editing/commands/leaveSelection.ts'
import { holdsWords } from '../../editing/content/holdsWords.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { Platform } from '../../shell/platform.ts'
import { mayTakePaste } from './pasteSlice.ts'
import { uploadPastedImages } from './uploadPastedImages.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** The user pasted files into the memo: the native app takes them from its clipboard. */
    'editor.paste.file': Record<string, never>
  }
}

/** Uploads files that are pasted and dropped, and pictures that pasted text brings along from elsewhere in the web. */
export const FilePaste = Extension.create({
  name: 'filePaste',
  priority: 1000,

  addProseMirrorPlugins() {
    const { editor } = this
    return [
      new Plugin({
        key: new PluginKey('filePaste'),
        props: {
          handlePaste: (view, event) => pasteFiles(editor, view, event),
          handleDrop: (view, event) => dropFiles(editor, view, event),
          transformPasted: (slice, view) => (view.dragging ? slice : uploadPastedImages(editor, slice)),
        },
      }),
    ]
  },
})

function pasteFiles(editor: Editor, view: EditorView, event: ClipboardEvent): boolean {
  const { clipboardData } = event
  const files = [...(clipboardData?.files ?? [])]
  if (!files.length || clipboardData!.getData('text/json').trim()) return false
  // Code takes the text that comes with them, if there is any.
  if (!mayTakePaste(view) && clipboardData!.getData('text/plain')) return false
  if (holdsWords(event)) {
    console.log('[FilePaste] 检测到 text HTML，跳过图片粘贴')
    return false
  }
  console.log('[FilePaste] 检测到文件粘贴', files.length)
  if (Platform.isApp()) hostBus.emit('editor.paste.file', {})
  else insertFileUploadPlaceholder(editor, files)
  return true
}

function dropFiles(editor: Editor, view: EditorView, event: DragEvent): boolean {
  const files = [...(event.dataTransfer?.files ?? [])]
  if (!files.length || view.dragging) return false
  event.preventDefault()
  console.log('[FilePaste] 检测到文件拖拽', files.length)
  const target = view.posAtCoords({ left: event.clientX, top: event.clientY })
  insertFileUploadPlaceholder(editor, files, target?.pos ?? view.state.selection.anchor)
  return true
}

/** Has the host upload files, with a placeholder for them in place of the selection or at a position. */
export function insertFileUploadPlaceholder(editor: Editor, files: readonly File[], position?: number) {
  const { imageUpload } = editor.schema.nodes
  if (!imageUpload) return console.warn('[FilePaste] 缺少 imageUpload 扩展，无法走宿主上传')
  const nodeId = randomId()
  const request = { accept: '', maxSize: MAX_UPLOAD_SIZE, nodeId }
  const placeholder = imageUpload.create({ ...request, limit: files.length })
  const { tr } = editor.state
  if (position === undefined) {
    // It would divide code, and empty all other cells that are selected.
    const { ranges, $to } = tr.selection
    if (ranges.length > 1 || $to.parent.type.spec.code) leaveSelection({ tr })
    tr.replaceSelectionWith(placeholder, false)
  } else {
    const slice = new Slice(Fragment.from(placeholder), 0, 0)
    tr.insert(dropPoint(tr.doc, position, slice) ?? position, placeholder)
  }
  tr.setMeta('paste', true).setMeta('uiEvent', 'paste')
  claimPlaceholder(editor, nodeId)
  editor.view.dispatch(tr.scrollIntoView())
  editor.view.focus()
  requestFileDrop({ ...request, files, source: 'file' })
}
