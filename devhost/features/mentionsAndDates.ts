import { AtSign, CalendarDays } from 'lucide-react'
import type { HostFeature } from '../feature.ts'
import { people } from '../people.ts'

const DAY = 86_400_000

/** The host's own buttons for people and dates. Where it shows a calendar, it always picks the next day. */
export const mentionsAndDates: HostFeature = {
  title: 'Mentions and dates',
  toolbar: [
    {
      text: 'editor.mention.label',
      icon: AtSign,
      command: 'editor.insert.mention',
      payload: { id: people[0].userId, label: people[0].name },
    },
    {
      text: 'common.date.label',
      icon: CalendarDays,
      command: 'editor.insert.date',
      payload: { timestamp: String(Date.now()) },
    },
  ],
  answers(_person, { view }, send) {
    const picksDates = view !== 'web' && view !== 'shadow'
    return {
      'editor.date.click'({ id, timestamp }) {
        if (picksDates)
          send('editor.insert.date', { id, timestamp: String((Number(timestamp) || Date.now()) + DAY) })
        return undefined
      },
    }
  },
}
