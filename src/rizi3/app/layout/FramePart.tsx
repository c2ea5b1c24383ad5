import { Suspense } from 'react'
import { type FramePlace, type FrameProps, registeredFeatures } from '../../editing/features.ts'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'

/** What the features put at one place around the text. Each loads by itself, and one that fails takes nothing along. */
export function FramePart({ place, ...props }: FrameProps & { place: FramePlace }) {
  return registeredFeatures().map(({ frame }, index) => {
    const Part = frame?.[place]
    if (!Part) return null
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: the list of features never changes
      <ErrorBoundary key={index} fallback={null} reportType="MemoFramePartFailed">
        <Suspense>
          <Part {...props} />
        </Suspense>
      </ErrorBoundary>
    )
  })
}
