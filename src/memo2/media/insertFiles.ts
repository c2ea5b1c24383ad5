import type Quill from 'quill/core.js'
import Delta from 'quill-delta'
import {
  type MediaValue,
  MemoFileType,
  type MemoNativeFile,
  toFileCardAttributes,
  toMediaBlotAttributes,
} from './nativeFiles.ts'

const editable = (file: MemoNativeFile) => ({ ...toMediaBlotAttributes(file), contenteditable: 'true' })

/** How each kind of file joins the memo. */
const EMBEDS: Readonly<Record<number, [name: string, read: (file: MemoNativeFile) => MediaValue]>> = {
  [MemoFileType.image]: ['customImage', editable],
  [MemoFileType.video]: ['customVideo', editable],
  [MemoFileType.audio]: ['customAudio', toMediaBlotAttributes],
  [MemoFileType.file]: ['customFile', toFileCardAttributes],
}

/** Puts the app's files at the caret, each on a line of its own behind the one before. */
export function insertMemoMediaFiles(editor: Quill, files: readonly MemoNativeFile[]): void {
  let { index } = editor.getSelection(true)
  let caret = index
  for (const file of files) {
    const [name, read] = EMBEDS[file.fileType] ?? []
    const [line, offset] = editor.getLine(index)
    if (!name || !read || !line) continue
    const rest = line.length() - offset - 1
    editor.updateContents(
      new Delta()
        .retain(index)
        .insert('\n', line.formats())
        .insert({ [name]: read(file) })
        .retain(rest)
        .retain(1, { list: null }),
      'user',
    )
    index += 2
    // Text that followed the caret begins there; an empty line is passed over.
    caret = rest ? index : index + 1
  }
  editor.setSelection(caret)
}
