import type { Editor } from '@tiptap/core'

/** Sets an image's place in its line: "left", "center" or "right". */
export function alignCard(editor: Editor, position: number, align: string) {
  editor.view.dispatch(editor.state.tr.setNodeAttribute(position, 'align', align))
}
