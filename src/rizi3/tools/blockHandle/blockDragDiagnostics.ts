import type { Editor } from '@tiptap/core'
import { logBlockDrag } from './logBlockDrag.ts'

const followed = new WeakSet<Editor>()

/** Tells which events of a drag reach the editor, for as long as the editor lives. */
export function installBlockDragDiagnostics(editor: Editor) {
  if (editor.isDestroyed || followed.has(editor)) return
  followed.add(editor)
  const { view } = editor
  const { dom } = view
  const life = new AbortController()
  const options = { capture: true, signal: life.signal }
  const hasViewDragging = () => view.dragging !== null
  let count = 0
  dom.addEventListener(
    'dragover',
    () => {
      if (count++ % 30 === 0) logBlockDrag('dragover', { 次数: count, hasViewDragging: hasViewDragging() })
    },
    options,
  )
  dom.addEventListener(
    'drop',
    ({ clientX, clientY, defaultPrevented }) =>
      logBlockDrag('drop@editor ✅ 到达编辑器', {
        hasViewDragging: hasViewDragging(),
        dropPos: view.posAtCoords({ left: clientX, top: clientY })?.pos,
        defaultPrevented,
      }),
    options,
  )
  dom.ownerDocument.addEventListener('dragend', () => logBlockDrag('dragend'), options)
  editor.on('destroy', () => life.abort())
  logBlockDrag('诊断监听已安装（开启方式：localStorage.BAB_DRAG_DEBUG=1 或 dev 环境）')
}
