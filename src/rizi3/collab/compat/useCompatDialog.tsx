import { type ComponentProps, type ReactNode, useState } from 'react'
import { useUnknownNodeGuard } from './useUnknownNodeGuard.ts'
import { useUpgradeRequest } from './useUpgradeRequest.ts'
import { VersionCompatDialog } from './VersionCompatDialog.tsx'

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
  if (!unknownNode || isDismissed) return null
  return (
    <VersionCompatDialog
      scene={scene}
      onContinue={dismiss}
      onUpgrade={requestUpgrade}
      upgrading={upgrading}
      timedOut={timedOut}
    />
  )
}
