import type { JSONContent } from '@tiptap/core'
import type { ReactNode } from 'react'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'
import { textOf } from './commentSchema.ts'

/** Around a comment's preview or editor: when that fails, the comment's plain text stays. */
export function CommentRichText({ content, children }: { content: JSONContent; children: ReactNode }) {
  return (
    <ErrorBoundary fallback={<PlainText content={content} />} reportType="CommentEditorCrash">
      {children}
    </ErrorBoundary>
  )
}

const PlainText = ({ content }: { content: JSONContent }) => (
  <div className="memo-comment-text" style={{ whiteSpace: 'pre-wrap' }}>
    {textOf(content)}
  </div>
)
