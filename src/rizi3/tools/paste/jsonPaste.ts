import { Extension } from '@tiptap/core'
import { Fragment, type Schema, Slice } from '@tiptap/pm/model'
import { AllSelection, Plugin, PluginKey } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { isRecord } from '../../../common/isRecord.ts'
import { keepingBlockIds } from '../../editing/blockIds.ts'
import { mayTakePaste, pasteSlice } from './pasteSlice.ts'

/** Pastes what `CopyAsJson` has copied: the very same blocks. Any web page can write that type, too. */
export const JsonPaste = Extension.create({
  name: 'jsonPaste',
  priority: 1000,
  addProseMirrorPlugins: () => [
    new Plugin({ key: new PluginKey('jsonPaste'), props: { handlePaste: pasteJson } }),
  ],
})

function pasteJson(view: EditorView, event: ClipboardEvent): boolean {
  const text = event.clipboardData?.getData('text/json')
  if (!text?.trim() || !mayTakePaste(view)) return false
  console.log('[JsonPaste] 检测到 text/json，准备解析')
  const { schema, tr } = view.state
  try {
    const json: unknown = JSON.parse(text)
    if (!isRecord(json)) return false
    const slice = readSlice(schema, json)
    if (json.type === schema.topNodeType.name) {
      view.dispatch(tr.setSelection(new AllSelection(tr.doc)))
      keepingBlockIds(() => pasteSlice(view, slice))
      console.log('[JsonPaste] 已用剪贴板 JSON 替换文档')
    } else {
      pasteSlice(view, slice)
      console.log('[JsonPaste] 已用剪贴板 JSON 插入选区')
    }
    return true
  } catch (error) {
    console.error('[JsonPaste] 粘贴 JSON 失败:', error)
    return false
  }
}

/** A slice or a node in ProseMirror's JSON form. Throws for what the schema doesn't allow. */
function readSlice(schema: Schema, json: Record<string, unknown>): Slice {
  if (typeof json.type !== 'string') {
    const slice = Slice.fromJSON(schema, json)
    checkContent(slice.content, slice.openStart, slice.openEnd)
    return slice
  }
  const node = schema.nodeFromJSON(json)
  node.check()
  return new Slice(node.type === schema.topNodeType ? node.content : Fragment.from(node), 0, 0)
}

/** Nodes at the open sides may be incomplete: inserting them completes them, or throws. */
function checkContent(content: Fragment, openStart: number, openEnd: number) {
  content.forEach((node, _offset, index) => {
    const start = index === 0 ? openStart : 0
    const end = index === content.childCount - 1 ? openEnd : 0
    if (start <= 0 && end <= 0) node.check()
    else checkContent(node.content, start - 1, end - 1)
  })
}
