import { DayPicker } from 'react-day-picker'
import { enUS, ja, zhCN } from 'react-day-picker/locale'
import { i18n } from '../../shell/i18n.ts'
import { addStyles } from '../styleRoot.ts'
import calendarStyles from './Calendar.css?inline'

addStyles(calendarStyles)

const LOCALES: Readonly<Record<string, typeof enUS>> = { en: enUS, zh: zhCN, ja }

interface CalendarProps {
  selected: Date | undefined
  /** Undefined when the selected day was pressed again. */
  onSelect(date: Date | undefined): void
}

/** One month of days to choose from, in the user's language. Load it on first use: `onDemand(() => import(…))`. */
export default function Calendar({ selected, onSelect }: CalendarProps) {
  return (
    <DayPicker
      mode="single"
      className="richkit-calendar"
      locale={LOCALES[i18n.language] ?? enUS}
      selected={selected}
      defaultMonth={selected}
      onSelect={onSelect}
      showOutsideDays
      autoFocus
    />
  )
}
