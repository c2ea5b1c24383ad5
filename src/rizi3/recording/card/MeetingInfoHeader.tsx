import type { Editor } from '@tiptap/core'
import { Clock, type LucideIcon, User, Users } from 'lucide-react'
import { type ReactNode, useCallback, useMemo, useRef, useSyncExternalStore } from 'react'
import { getEditorSharedDoc } from '../../editing/yjs/sharedDocument.ts'
import { i18n, useTranslate } from '../../shell/i18n.ts'
import { Avatar } from '../../ui/controls/Avatar.tsx'
import { AvatarStack, type StackedUser } from '../../ui/controls/AvatarStack.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { isTime } from '../block/attributes.ts'
import { formatTimeRange } from './time.ts'

/** What the host knows of the meeting; it is only shown. */
interface MeetingInfo {
  /** In ms. */
  meetingStartTime?: number
  meetingEndTime?: number
  hostUser?: StackedUser
  attendees?: StackedUser[]
  /** May be more than the list holds. */
  attendeeCount?: number
}

const INFOS = 'aiMeetingInfos'
const AVATAR = 22

/** Others have written it: what is of the wrong kind is left out. */
function asMeetingInfo(value: unknown): MeetingInfo | null {
  if (typeof value !== 'object' || value === null) return null
  const { meetingStartTime, meetingEndTime, hostUser, attendees, attendeeCount } = value as MeetingInfo
  return {
    ...(isTime(meetingStartTime) && { meetingStartTime }),
    ...(isTime(meetingEndTime) && { meetingEndTime }),
    hostUser: asPerson(hostUser),
    attendees: Array.isArray(attendees) ? attendees.map(asPerson) : [],
    ...(Number.isInteger(attendeeCount) && { attendeeCount }),
  }
}

function asPerson(value: unknown): StackedUser {
  const { userId, name, avatar } = (value ?? {}) as StackedUser
  const texts = Object.entries({ userId, name, avatar }).filter(([, text]) => typeof text === 'string')
  return Object.fromEntries(texts)
}

function describeMeetingInfo(info: MeetingInfo | null | undefined) {
  const isPerson = (user: StackedUser | undefined) => Boolean(user?.name || user?.avatar || user?.userId)
  const attendees = (info?.attendees ?? []).filter(isPerson)
  return {
    hasTime: Number.isFinite(info?.meetingStartTime),
    hasOrganizer: isPerson(info?.hostUser),
    hasAttendees: attendees.length > 0,
    attendees,
  }
}

/** What the shared document says of a card's meeting. */
export function useMeetingInfo(editor: Editor, cardId: string): MeetingInfo | null {
  const infos = useRef(getEditorSharedDoc(editor)?.getMap(INFOS)).current
  const subscribe = useCallback(
    (changed: () => void) => {
      infos?.observe(changed)
      return () => infos?.unobserve(changed)
    },
    [infos],
  )
  const stored = useSyncExternalStore(subscribe, () => (cardId ? infos?.get(cardId) : undefined))
  return useMemo(() => asMeetingInfo(stored), [stored])
}

/** When the meeting takes place, and with whom. */
export function MeetingInfoHeader({ info }: { info: MeetingInfo | null }) {
  const translate = useTranslate()
  const { hasTime, hasOrganizer, hasAttendees, attendees } = describeMeetingInfo(info)
  if (!info || !(hasTime || hasOrganizer || hasAttendees)) return null
  const time = hasTime && formatTimeRange(info.meetingStartTime, info.meetingEndTime, i18n.language)
  return (
    <dl className="meeting-info">
      {time && (
        <Fact icon={Clock} label={translate('common.time.label')}>
          {time}
        </Fact>
      )}
      {hasOrganizer && (
        <Fact icon={User} label={translate('common.organizer.label')}>
          <Avatar name={info.hostUser!.name} src={info.hostUser!.avatar} size={AVATAR} decorative />
          {info.hostUser!.name}
        </Fact>
      )}
      {hasAttendees && (
        <Fact icon={Users} label={translate('common.attendees.label')}>
          <AvatarStack users={attendees} total={info.attendeeCount} size={AVATAR} autoFit />
        </Fact>
      )}
    </dl>
  )
}

function Fact({ icon, label, children }: { icon: LucideIcon; label: string; children: ReactNode }) {
  return (
    <div>
      <dt>
        <Icon icon={icon} size={16} />
        {label}
      </dt>
      <dd>{children}</dd>
    </div>
  )
}
