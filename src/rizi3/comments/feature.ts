import { MessageSquareText } from 'lucide-react'
import { lazy } from 'react'
import { isCommentAvailable, registerCommentServices } from '../collab/anchors/commentServices.ts'
import type { Feature, MemoAction } from '../editing/features.ts'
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
    document: ({ isPreview }) => (isPreview ? [] : [CommentHighlights.configure({ onClick: selectThread })]),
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
    afterText: lazy(() => import('./document/DocumentComments.tsx')),
    comments: lazy(() => import('./rail/CommentArea.tsx')),
  },
  displays: {
    comment: lazy(() => import('./phone/CommentEditorPage.tsx')),
    selectComment: lazy(() => import('./phone/SelectCommentPage.tsx')),
  },
  companions: {
    // The host may ask before the rest is loaded.
    commentAnchors: ({ editor }) => answerAnchorRequests(editor),
    comments({ editor }) {
      let isOver = false
      let end = () => {}
      void import('./threads/keepCommentsCurrent.ts').then(({ keepCommentsCurrent }) => {
        if (!isOver) end = keepCommentsCurrent(editor)
      })
      return () => {
        isOver = true
        end()
      }
    },
  },
}
