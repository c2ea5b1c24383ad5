import { useEffect } from 'react'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { getDesktopShell } from '../../shell/desktopShell.ts'
import { Platform } from '../../shell/platform.ts'
import { retryImport } from '../../shell/retryImport.ts'

let isStarted = false

/** Starts what serves the host beside any page: in the desktop app, the question to restart into an update. */
export function HostRuntimeMount() {
  useEffect(() => {
    if (isStarted) return
    isStarted = true
    console.log('Host mounting runtime', { isEmbedded: Platform.isEmbedded() })
    // Nobody else has to load it.
    if (!getDesktopShell()?.api) return
    retryImport(() => import('./startDesktopUpdates.ts'))
      .then(({ startDesktopUpdates }) =>
        startDesktopUpdates({ escapeScriptUrl: getHostProps()?.escapeScriptUrl }),
      )
      .catch(error => console.warn('[memo-update] not started', error))
  }, [])
  return null
}
