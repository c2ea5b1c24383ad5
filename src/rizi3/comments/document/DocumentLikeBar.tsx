import { ThumbsUp } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslate } from '../../shell/i18n.ts'
import { requestServer } from '../../shell/services/requestServer.ts'
import { AvatarStack } from '../../ui/controls/AvatarStack.tsx'
import { Button } from '../../ui/controls/Button.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { useLikeToggle } from '../cards/likeToggle.ts'
import { type CommentUser, DOCUMENT_LIKE_API, type DocumentLikeSummary } from '../threads/commentRecords.ts'
import { currentUser } from '../threads/currentUser.ts'
import { readUsers } from '../threads/readComments.ts'

/** How many likers are shown. */
const TOP_USERS = 5

const EMPTY: DocumentLikeSummary = { memoId: '', likeCount: 0, liked: false, topUsers: [] }

/** The likes of a memo as a whole, and how to add one's own. */
export function useDocumentLike(memoId: string) {
  const [summary, setSummary] = useState(EMPTY)
  const shown = summary.memoId === memoId ? summary : EMPTY

  useEffect(() => {
    let isOver = false
    void requestServer<DocumentLikeSummary | null>({
      url: DOCUMENT_LIKE_API.SUMMARY,
      method: 'POST',
      data: { memoId, topN: TOP_USERS },
    }).then(({ data }) => {
      if (data && !isOver) setSummary({ ...EMPTY, ...data, memoId, topUsers: readUsers(data.topUsers) })
    })
    return () => {
      isOver = true
    }
  }, [memoId])

  const { toggle } = useLikeToggle({
    getLikeState: () => ({ liked: shown.liked, count: shown.likeCount }),
    setLikeState: (_id, liked, likeCount) =>
      setSummary({ memoId, liked, likeCount, topUsers: withOwnLike(shown.topUsers, liked) }),
    requestLike: async () =>
      (await requestServer({ url: DOCUMENT_LIKE_API.TOGGLE, method: 'POST', data: { memoId } })).code === 0,
  })
  return { ...shown, toggleLike: () => toggle(memoId) }
}

function withOwnLike(users: readonly CommentUser[], liked: boolean): CommentUser[] {
  const own = currentUser()
  const others = users.filter(({ userId }) => userId !== own.userId)
  return liked ? [own, ...others] : others
}

export function DocumentLikeBar({ memoId }: { memoId: string }) {
  const translate = useTranslate()
  const { liked, likeCount, topUsers, toggleLike } = useDocumentLike(memoId)
  return (
    <div data-doc-like="" data-export-exclude="" className="memo-document-like">
      <Button
        data-style="ghost"
        aria-pressed={liked}
        data-active-state={liked ? 'on' : 'off'}
        onClick={toggleLike}
      >
        <Icon icon={ThumbsUp} />
        {translate(liked ? 'common.liked.label' : 'common.like.label')}
      </Button>
      {likeCount > 0 && <AvatarStack users={topUsers} total={likeCount} max={TOP_USERS} />}
    </div>
  )
}
