import type { JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { renderToReactElement } from '@tiptap/static-renderer/pm/react'
import { type MouseEvent, type ReactNode, useMemo } from 'react'
import { openLink } from '../../editing/links/openLink.ts'
import { CommentExtensionKit } from '../../kits/commentKit.ts'
import { reportMentionClick } from '../../shell/services/mentions.ts'
import { sanitizeCommentContent, textOf } from '../input/commentSchema.ts'
import { CommentCodeBlock } from './CommentCodeBlock.tsx'
import { CommentFormula } from './CommentFormula.tsx'

/** A comment as others read it. Its links and mentions open through the host. */
export function CommentPreview({ content }: { content: JSONContent | null }) {
  const rendered = useMemo(() => render(content), [content])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the links inside are reached by the keyboard
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div data-comment-preview="" className="memo-comment-text" onClick={openLinkInside}>
      {/* The class of an editor, for the styles of text. */}
      <div className="ProseMirror">{rendered}</div>
    </div>
  )
}

function render(content: JSONContent | null): ReactNode {
  if (!content) return null
  const sanitized = sanitizeCommentContent(content)
  try {
    return renderToReactElement({
      content: sanitized,
      extensions: CommentExtensionKit({ previewTableScroll: true }),
      options: {
        nodeMapping: {
          mention: CommentMentionChip,
          katex: CommentFormula,
          katexBlock: CommentFormula,
          codeBlock: CommentCodeBlock,
          taskItem: CommentTask,
        },
      },
    })
  } catch (error) {
    console.warn('[CommentPreview]', error)
    return <span style={{ whiteSpace: 'pre-wrap' }}>{textOf(sanitized)}</span>
  }
}

function openLinkInside(event: MouseEvent) {
  const link = (event.target as Element).closest('a[href]')
  if (!link) return
  event.preventDefault()
  openLink(link.getAttribute('href')!)
}

function CommentTask({ node, children }: { node: Node; children?: ReactNode }) {
  const { checked } = node.attrs
  return (
    <li data-checked={checked}>
      <label>
        <input type="checkbox" checked={checked} disabled aria-label={node.firstChild?.textContent} />
      </label>
      <div>{children}</div>
    </li>
  )
}

function CommentMentionChip({ node }: { node: Node }) {
  const { id, label } = node.attrs
  function open(event: MouseEvent) {
    event.stopPropagation()
    const { top, left, width, height } = event.currentTarget.getBoundingClientRect()
    reportMentionClick({ id, label, context: 'COMMENT', rect: { top, left, width, height } })
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the card only repeats who it is
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <span data-type="mention" data-mention-id={id} className="mention-chip" onClick={open}>
      @{label}
    </span>
  )
}
