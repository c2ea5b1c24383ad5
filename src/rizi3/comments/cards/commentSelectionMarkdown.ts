import { MarkdownManager } from '@tiptap/markdown'
import { DOMParser } from '@tiptap/pm/model'
import { CommentExtensionKit } from '../../kits/commentKit.ts'
import { commentSchema } from '../input/commentSchema.ts'

let manager: MarkdownManager | undefined

/** What the user has selected in a comment, as Markdown; plain text when it goes beyond; null when it begins elsewhere. */
export function getCommentSelectionMarkdown(): string | null {
  const selection = window.getSelection()
  if (!selection?.rangeCount || selection.isCollapsed) return null
  const range = selection.getRangeAt(0)
  const comment = commentAround(range.startContainer)
  if (!comment) return null
  if (commentAround(range.endContainer) !== comment) return selection.toString()
  try {
    const content = document.createElement('div')
    content.append(range.cloneContents())
    manager ??= new MarkdownManager({ extensions: CommentExtensionKit() })
    return manager.serialize(DOMParser.fromSchema(commentSchema()).parse(content).toJSON())
  } catch (error) {
    console.warn('[getCommentSelectionMarkdown]', error)
    return selection.toString()
  }
}

function commentAround(node: Node): Element | null {
  const element = node instanceof Element ? node : node.parentElement
  return element?.closest('[data-comment-preview]') ?? null
}
