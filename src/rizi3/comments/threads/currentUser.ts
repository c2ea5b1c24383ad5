import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import type { CommentUser } from './commentRecords.ts'

/** The user as the author of a comment that the server hasn't described yet. */
export function currentUser(): CommentUser {
  const { userId = '', userName: name = '', avatar = '' } = getHostProps() ?? {}
  return { userId, name, avatar }
}
