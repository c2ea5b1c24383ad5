import type { Editor } from '@tiptap/core'
import { MarkdownManager } from '@tiptap/markdown'
import type { Node } from '@tiptap/pm/model'

const managers = new WeakMap<Editor, TextWriter>()

/** Markdown as the editor's extensions write it. Loaded on demand: see `loadMarkdown`. */
export function writeMarkdown(content: Node, editor: Editor): string {
  const manager =
    managers.get(editor) ?? new TextWriter({ extensions: editor.extensionManager.baseExtensions })
  managers.set(editor, manager)
  manager.isPlainText = isPlainText(content)
  return manager.serialize(content.toJSON())
}

/** Before the first sign of a line that would begin a heading or list, or underline one: `# comment`, `- 1`, `1. May`. */
const LINE_START = /^([ \t]*(?:\d+(?=[.)])|(?=[#+=-])))(?=.[#=-]*(?:[ \t]|$))/gm

/**
 * Escapes what has a meaning where lines of text begin: Tiptap escapes only signs that mark words. Blanks stay in a text
 * without any looks, such as a program. Beside other Markdown, they would make code of a line.
 */
class TextWriter extends MarkdownManager {
  isPlainText = false

  override renderNodeToMarkdown(...given: Parameters<MarkdownManager['renderNodeToMarkdown']>): string {
    const written = super.renderNodeToMarkdown(...given)
    if (given[0].type !== 'paragraph') return written
    const escaped = written.replace(LINE_START, '$1\\')
    if (this.isPlainText) return escaped
    return (
      escaped
        // Between two line breaks, which would end the paragraph.
        .replace(/^[ \t]+\n/gm, '<br>')
        // A single blank is left over where a line was split before it.
        .replace(/^ (?=\S)|^[ \t]+$/gm, '')
        .replace(/^[ \t]/gm, blank => `&#${blank.charCodeAt(0)};`)
    )
  }
}

function isPlainText(content: Node): boolean {
  let isPlain = true
  content.descendants(({ type, marks }) => {
    isPlain &&= /^(paragraph|text|hardBreak)$/.test(type.name) && !marks.length
    return isPlain
  })
  return isPlain
}
