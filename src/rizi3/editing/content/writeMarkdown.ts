import type { Editor } from '@tiptap/core'
import { MarkdownManager } from '@tiptap/markdown'
import type { Node } from '@tiptap/pm/model'

const managers = new WeakMap<Editor, MarkdownManager>()

/** Markdown as the editor's extensions write it. Loaded on demand: see `loadMarkdown`. */
export function writeMarkdown(content: Node, editor: Editor): string {
  const manager =
    managers.get(editor) ?? new MarkdownManager({ extensions: editor.extensionManager.baseExtensions })
  managers.set(editor, manager)
  return manager.serialize(content.toJSON())
}
