import type { Editor, JSONContent } from '@tiptap/core'
import { Fragment } from '@tiptap/pm/model'
import { TextSelection } from '@tiptap/pm/state'
import { type FileKind, getFileKind } from '../../../common/getFileKind.ts'
import { randomId } from '../../../common/randomId.ts'
import { withoutNulls } from '../../../common/withoutNulls.ts'
import { insertBehindSelection } from '../../editing/commands/insertBehindSelection.ts'
import { writeOnBehind } from '../../editing/commands/writeOnBehind.ts'
import { holdCaretInSight } from '../../editing/view/scrollToPlace.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { mayEditNow } from '../../shell/editRight.ts'
import { MEDIA_TYPE } from './requestMediaPreview.ts'

/** A file that the host has stored. */
export interface HostFile {
  /** A word such as "image", the host's number for it, or a MIME type. */
  type?: string | number
  fileType?: string | number
  url: string
  fileName?: string
  fileSize?: number
  fileId?: string
  previewUrl?: string
  thumbnailUrl?: string
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    'editor.insert.file': { files?: HostFile[] }
  }
}

/** Puts files of the host into the memo, in place of selected text, with an empty line below to write on. */
export function handleInsertMedia(editor: Editor, files: HostFile[] = []) {
  console.log('[handleInsertMedia] 收到 OnHostInsertMedia 事件', files)
  if (editor.isDestroyed || !editor.isEditable || !mayEditNow()) return
  const { schema } = editor
  const nodes = files.map(mediaNode).filter(node => node.type! in schema.nodes)
  if (!nodes.length) return
  const content = Fragment.fromJSON(schema, [...nodes, { type: 'paragraph' }])
  const last = content.child(nodes.length - 1)
  asOneUndoStep(editor, () =>
    editor
      .chain()
      .focus()
      .command(({ tr }) => {
        if (tr.selection instanceof TextSelection) tr.deleteSelection()
        return true
      })
      .command(insertBehindSelection(content))
      .command(({ tr }) => {
        tr.doc.descendants((node, position) => {
          if (node === last) writeOnBehind(tr, position + node.nodeSize)
        })
        return true
      })
      .run(),
  )
  holdCaretInSight(editor.view)
}

/** The block that shows a file. */
export function mediaNode(given: HostFile): JSONContent {
  const file = withoutNulls(given)
  // Pictures may come without a name.
  const { url, fileName = '', fileSize = 0 } = file
  // Several files may come within the same millisecond.
  const idFor = (kind: string) => file.fileId || `${kind}-${Date.now()}-${randomId().slice(0, 8)}`

  switch (kindOf(file)) {
    case 'file':
      return { type: 'fileCard', attrs: { url, fileName, fileSize, fileId: idFor('file') } }
    case 'video': {
      const thumbnailUrl = file.previewUrl || file.thumbnailUrl || ''
      return { type: 'video', attrs: { url, fileName, fileSize, fileId: idFor('video'), thumbnailUrl } }
    }
    case 'audio':
      return {
        type: 'audioBlot',
        attrs: {
          url,
          fileName,
          fileId: idFor('audio'),
          size: String(fileSize),
          type: 4,
          encoding: 4,
          ...SHOWN_AS_FILE,
        },
      }
    default: {
      const title = fileName.replace(/\.[^.]*$/, '')
      return { type: 'image', attrs: { src: url, fileId: idFor('image'), alt: title, title } }
    }
  }
}

/** Uploads name the kind in the host's words or numbers, or as a MIME type. */
function kindOf({ type, fileType, fileName = '' }: HostFile): FileKind {
  const given = type || fileType
  const named = Object.entries(MEDIA_TYPE).find(([kind, number]) => given === kind || given === number)
  return (named?.[0] as FileKind) ?? getFileKind(fileName, typeof given === 'string' ? given : undefined)
}

/** What only a voice message has is empty. */
const SHOWN_AS_FILE = { expireTime: '', avatarUrl: '', username: '', duration: '', cardStyle: 'file' }
