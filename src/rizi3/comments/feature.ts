import { MessageSquareText } from 'lucide-react'
import { isCommentAvailable, registerCommentServices } from '../collab/anchors/commentServices.ts'
import type { Feature, MemoAction } from '../editing/features.ts'
import { retryImport } from '../shell/retryImport.ts'
import { onDemand } from '../ui/onDemand.ts'
import { CommentHighlights } from './highlights/commentHighlights.ts'
import { answerAnchorRequests } from './phone/answerAnchorRequests.ts'
import { selectThread } from './rail/railState.ts'
import { commentOnSelection, commentServices } from './startComment.ts'

declare module '../editing/features.ts' {
  interface FeatureActions {
    comment: MemoAction
  }
}

registerCommentServices(commentServices)

export const comments: Feature = {
  extensions: {
    document: ({ isPreview }) => (isPreview ? [] : [CommentHighlights.configure({ selectThread })]),
  },
  actions: {
    comment: {
      text: 'memo.comment.inline.label',
      icon: MessageSquareText,
      isAllowed: isCommentAvailable,
      request: commentOnSelection,
      forReaders: true,
    },
  },
  frame: {
    afterText: onDemand(() => import('./document/DocumentComments.tsx')),
    comments: onDemand(() => import('./rail/CommentArea.tsx')),
  },
  displays: {
    comment: onDemand(() => import('./phone/CommentEditorPage.tsx')),
    selectComment: onDemand(() => import('./phone/SelectCommentPage.tsx')),
  },
  companions: {
    // The host may ask before the rest is loaded.
    commentAnchors: ({ editor }) => answerAnchorRequests(editor),
    comments({ editor }) {
      let isOver = false
      let end = () => {}
      void retryImport(() => import('./threads/keepCommentsCurrent.ts')).then(({ keepCommentsCurrent }) => {
        if (!isOver) end = keepCommentsCurrent(editor)
      })
      return () => {
        isOver = true
        end()
      }
    },
  },
}
