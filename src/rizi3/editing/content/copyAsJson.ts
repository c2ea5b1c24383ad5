import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'

/** Copies the selection as JSON too, beside HTML and text, so that another memo gets the very same blocks. */
export const CopyAsJson = Extension.create({
  name: 'copyAsJson',

  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          copy(view, event) {
            const { selection } = view.state
            if (selection.empty || selection instanceof CellSelection || !event.clipboardData) return false
            try {
              // With what blocks add to a copy of themselves.
              const { dom, text, slice } = view.serializeForClipboard(selection.content())
              event.clipboardData.setData('text/json', JSON.stringify(slice))
              event.clipboardData.setData('text/html', dom.innerHTML)
              event.clipboardData.setData('text/plain', text)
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
  ],
})
