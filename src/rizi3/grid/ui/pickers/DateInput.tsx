import { lazy, Suspense } from 'react'
import { BusyIndicator } from '../../../ui/controls/BusyIndicator.tsx'

const Calendar = lazy(() => import('../../../ui/controls/Calendar.tsx'))

interface DateInputProps {
  /** A day as its midnight in UTC; null for none. */
  value: number | null
  onChange(value: number | null): void
  onDone(): void
}

/** A calendar for one day. Everybody sees the same day, whatever their time zone. */
export function DateInput({ value, onChange, onDone }: DateInputProps) {
  return (
    <div className="grid-date-panel">
      <Suspense fallback={<BusyIndicator />}>
        <Calendar
          selected={epochToPickerDate(value)}
          onSelect={date => {
            onChange(date ? pickerDateToEpoch(date) : null)
            onDone()
          }}
        />
      </Suspense>
    </div>
  )
}

/** The local date that names the same day as a midnight in UTC. */
export function epochToPickerDate(value: unknown): Date | undefined {
  if (typeof value !== 'number' || !Number.isFinite(value)) return undefined
  const day = new Date(value)
  return new Date(day.getUTCFullYear(), day.getUTCMonth(), day.getUTCDate())
}

export function pickerDateToEpoch(date: Date): number {
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate())
}
