import type { JSONContent } from '@tiptap/core'
import type { ReactNode } from 'react'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'
import { textOf } from './commentSchema.ts'

interface CommentRichTextProps {
  read(): JSONContent
  children: ReactNode
}

/** Around a comment's preview or editor: when that fails, the comment's plain text stays. */
export function CommentRichText({ read, children }: CommentRichTextProps) {
  return (
    <ErrorBoundary fallback={<PlainText read={read} />} reportType="CommentEditorCrash">
      {children}
    </ErrorBoundary>
  )
}

const PlainText = ({ read }: Pick<CommentRichTextProps, 'read'>) => (
  <div className="memo-comment-text" style={{ whiteSpace: 'pre-wrap' }}>
    {textOf(read())}
  </div>
)
