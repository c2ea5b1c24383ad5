import { Suspense } from 'react'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'
import { onDemand } from '../../ui/onDemand.ts'
import type { CardViewProps } from './sharedCardNodeView.ts'

const MeetingCard = onDemand(() => import('../card/MeetingCard.tsx'))

/** A meeting card. All that it shows and does loads with the first one. */
export function MeetingCardView(props: CardViewProps) {
  return (
    <ErrorBoundary reportType="MeetingCardFailed">
      <Suspense fallback={<div aria-busy="true" style={{ minHeight: 120 }} />}>
        <MeetingCard {...props} isStatic={false} />
      </Suspense>
    </ErrorBoundary>
  )
}

/** The same in a memo that is only displayed: nobody records there, and nothing is written. */
export function StaticMeetingCardView(props: CardViewProps) {
  return (
    <Suspense fallback={<div aria-busy="true" style={{ minHeight: 120 }} />}>
      <MeetingCard {...props} isStatic />
    </Suspense>
  )
}
