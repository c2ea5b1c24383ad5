import type { Editor } from '@tiptap/core'

const followed = new WeakSet<Editor>()

/** On in a development build, and where a developer sets the entry "BAB_DRAG_DEBUG" of the local storage to "1". */
function isOn(): boolean {
  if (import.meta.env.DEV) return true
  try {
    return localStorage.getItem('BAB_DRAG_DEBUG') === '1'
  } catch {
    // Browsers can forbid storage.
    return false
  }
}

/** Writes a step of a block drag to the console while the diagnostics are on. */
export function logBlockDrag(step: string, ...details: unknown[]) {
  if (isOn()) console.log('[block-drag]', step, ...details)
}

/** While the diagnostics are on, tells which events of a drag reach the editor, for as long as the editor lives. */
export function installBlockDragDiagnostics(editor: Editor) {
  if (!isOn() || followed.has(editor)) return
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
