import type { Editor } from '@tiptap/core'
import { MarkdownManager } from '@tiptap/markdown'
import type { Node } from '@tiptap/pm/model'

const managers = new WeakMap<Editor, MarkdownManager>()

/** Markdown as the editor's extensions write it. Loaded on demand: see `loadMarkdown`. */
export function writeMarkdown(content: Node, editor: Editor): string {
  const manager =
    managers.get(editor) ?? new LineStartEscaper({ extensions: editor.extensionManager.baseExtensions })
  managers.set(editor, manager)
  return manager.serialize(content.toJSON())
}

/** Before the first sign of a line that would begin a heading or list, or underline one: `# comment`, `- 1`, `1. May`. */
const LINE_START = /^([ \t]*(?:\d+(?=[.)])|(?=[#+=-])))(?=.[#=-]*(?:[ \t]|$))/gm

/** Escapes signs with which lines of text begin. Tiptap escapes only those that mark words. */
class LineStartEscaper extends MarkdownManager {
  override renderNodeToMarkdown(...given: Parameters<MarkdownManager['renderNodeToMarkdown']>): string {
    const written = super.renderNodeToMarkdown(...given)
    return given[0].type === 'paragraph' ? written.replace(LINE_START, '$1\\') : written
  }
}
