import { useSyncExternalStore } from 'react'
import { translate } from '../../shell/i18n.ts'

const MINUTE = 60_000

/** When a comment was written, in few words. What is words already stays. */
export function formatCommentTime(time: string | number | Date): string {
  if (typeof time === 'string') return time
  const written = new Date(time)
  const now = new Date()
  const minutes = Math.trunc((now.getTime() - written.getTime()) / MINUTE)
  if (minutes < 5) return translate('common.time.just.now')
  if (minutes < 60) return translate('memo.comment.time.minutes.ago', { count: minutes })

  const [hour, minute, month, day] = [
    written.getHours(),
    written.getMinutes(),
    written.getMonth() + 1,
    written.getDate(),
  ].map(part => String(part).padStart(2, '0'))
  if (isSameDay(written, now)) return `${hour}:${minute}`
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  if (isSameDay(written, yesterday)) return translate('common.yesterday.label')
  const date = `${month}-${day} ${hour}:${minute}`
  return written.getFullYear() === now.getFullYear() ? date : `${written.getFullYear()}-${date}`
}

/** `formatCommentTime` for components: they draw again when the text changes. */
export function useCommentTime(time: string | number | Date): string {
  return useSyncExternalStore(everyMinute, () => formatCommentTime(time))
}

/** Calls the listener as often as such a text may change, until the returned function is called. */
export function everyMinute(listener: () => void): () => void {
  const timer = setInterval(listener, MINUTE)
  return () => clearInterval(timer)
}

function isSameDay(one: Date, other: Date): boolean {
  return one.toDateString() === other.toDateString()
}
