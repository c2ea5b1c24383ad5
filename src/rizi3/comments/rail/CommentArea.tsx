import type { FrameProps } from '../../editing/features.ts'
import { isFeatureEnabled } from '../../shell/config/features.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import { useCommentViewStore } from '../../shell/layoutStore.ts'
import { CommentBubbleLayer } from '../phone/CommentBubbleLayer.tsx'
import { SelectCommentRail } from './SelectCommentRail.tsx'

/** The comments beside the text, while the host shows them. */
export default function CommentArea({ editor, scroller }: FrameProps) {
  const hostProps = useHostProps()
  const { commentsHidden } = useCommentViewStore()
  if (commentsHidden || !isFeatureEnabled('SELECT_COMMENT', hostProps)) return null
  if (!hostProps?.isPC) return <CommentBubbleLayer editor={editor} />
  return <SelectCommentRail editor={editor} scroller={scroller} />
}
