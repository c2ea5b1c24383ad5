import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { captionsInCopies } from './captionsInCopies.ts'
import { serializeSlice } from './serializeSlice.ts'

/** Copies the selection as JSON too, beside HTML and text, so that another memo gets the very same blocks. */
export const CopyAsJson = Extension.create({
  name: 'copyAsJson',

  addProseMirrorPlugins() {
    return [
      new Plugin({
        props: {
          clipboardSerializer: captionsInCopies(this.editor.schema),
          handleDOMEvents: {
            copy(view, event) {
              const { selection } = view.state
              if (selection.empty || selection instanceof CellSelection || !event.clipboardData) return false
              try {
                copySelectionTo(event.clipboardData, view)
              } catch (error) {
                console.warn('[JsonCopy] 复制失败:', error)
                return false
              }
              event.preventDefault()
              console.log('[JsonCopy] 已写入 text/json/text/html/text/plain 到剪贴板')
              return true
            },
          },
        },
      }),
    ]
  },
})

/** Writes what is selected in each form. Table cells have no JSON: they are pasted into the cells of another table. */
export function copySelectionTo(clipboardData: DataTransfer, view: EditorView) {
  const { selection } = view.state
  // With what blocks add to a copy of themselves.
  const { html, text, slice } = serializeSlice(view, selection.content())
  if (!(selection instanceof CellSelection)) clipboardData.setData('text/json', JSON.stringify(slice))
  clipboardData.setData('text/html', html)
  clipboardData.setData('text/plain', text)
}
