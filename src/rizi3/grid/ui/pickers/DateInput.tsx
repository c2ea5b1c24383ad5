import { Suspense, useLayoutEffect, useRef } from 'react'
import { BusyIndicator } from '../../../ui/controls/BusyIndicator.tsx'
import { onDemand } from '../../../ui/onDemand.ts'

const Calendar = onDemand(() => import('../../../ui/controls/Calendar.tsx'))

interface DateInputProps {
  /** A day as its midnight in UTC; null for none. */
  value: number | null
  onChange(value: number | null): void
  onDone(): void
  /** Given when a date can be typed elsewhere: moves the focus there before a letter is entered. */
  onType?(): void
}

const MOVES = /^(Arrow|Home|End|Page|Tab)/

/** A calendar for one day. Everybody sees the same day, whatever their time zone. */
export function DateInput({ value, onChange, onDone, onType }: DateInputProps) {
  const hasMoved = useRef(false)
  const panel = useRef<HTMLDivElement>(null)
  // Its keys count also before the calendar is loaded and takes the focus.
  useLayoutEffect(() => panel.current!.focus({ preventScroll: true }), [])
  return (
    <div
      ref={panel}
      tabIndex={-1}
      className="grid-date-panel"
      onKeyDownCapture={event => {
        // The calendar has the focus on a day that nobody has chosen yet.
        const isChoice = event.key === 'Enter' || event.key === ' '
        hasMoved.current ||= MOVES.test(event.key)
        const isCommand = event.ctrlKey || event.metaKey || event.altKey
        if (event.key.length === 1 && !isChoice && !isCommand) onType?.()
        if (!isChoice || hasMoved.current) return
        event.preventDefault()
        event.stopPropagation()
        onDone()
      }}
    >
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
