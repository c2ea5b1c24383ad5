import { type ComponentProps, type ReactNode, Suspense, useEffect, useState } from 'react'
import { ErrorBoundary } from '../../ui/ErrorBoundary.tsx'
import { onDemand } from '../../ui/onDemand.ts'
import { useUnknownNodeGuard } from './useUnknownNodeGuard.ts'
import { useUpgradeRequest } from './useUpgradeRequest.ts'
import type { VersionCompatDialog } from './VersionCompatDialog.tsx'

const loadDialog = async () => ({ default: (await import('./VersionCompatDialog.tsx')).VersionCompatDialog })
const DialogOnDemand = onDemand(loadDialog)

/**
 * Keeps a memo safe that holds more than this build can show, and says so in a dialog. It stays closed once the person
 * has gone on, or the host has taken up the upgrade.
 */
export function useCompatDialog(
  scene: ComponentProps<typeof VersionCompatDialog>['scene'],
  memo: Parameters<typeof useUnknownNodeGuard>[0],
): ReactNode {
  const [isDismissed, setDismissed] = useState(false)
  const dismiss = () => setDismissed(true)
  const { unknownNode } = useUnknownNodeGuard(memo)
  const { requestUpgrade, upgrading, timedOut } = useUpgradeRequest(unknownNode, dismiss)

  useEffect(() => {
    // When it is needed, a newer build may already have taken the place of this one's files.
    const timer = setTimeout(() => loadDialog().catch(() => {}), 2000)
    return () => clearTimeout(timer)
  }, [])

  if (!unknownNode || isDismissed) return null
  return (
    <ErrorBoundary fallback={null} reportType="VersionCompatDialogCrash">
      <Suspense>
        <DialogOnDemand
          scene={scene}
          onContinue={dismiss}
          onUpgrade={requestUpgrade}
          upgrading={upgrading}
          timedOut={timedOut}
        />
      </Suspense>
    </ErrorBoundary>
  )
}
