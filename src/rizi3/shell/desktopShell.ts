import { getContainer } from './container.ts'

/** What the desktop shell puts into the host's main window, and into those of the pages where it can. */
interface DesktopShell {
  invoke?(channel: string, ...args: unknown[]): Promise<unknown>
  api?: DesktopApi
}

export interface DesktopApi {
  updater?: {
    onUpdateAvailable?(listener: (event: unknown) => void): void
    onDownloadProgress?(listener: (event: unknown) => void): void
    onUpdateDownloaded?(listener: (event: unknown) => void): void
    onUpdateError?(listener: (event: unknown) => void): void
    /** What came of the last check for updates. */
    getUpdateResult?(): unknown
    quitAndInstall?(): unknown
  }
  squirrelUpdater?: {
    on?(event: string, listener: (event: unknown) => void): void
    quitAndInstall?(): unknown
  }
}

declare global {
  interface Window {
    orvikDesktop?: DesktopShell
  }
}

/** The desktop shell around the page; nothing in a browser and in the native app. */
export function getDesktopShell(): DesktopShell | undefined {
  try {
    const { rawWindow, props } = getContainer() ?? {}
    const shell = window.orvikDesktop ?? rawWindow?.orvikDesktop
    // A host may hand the API over with its configuration.
    const api = shell?.api ?? (props?.api as DesktopApi | undefined)
    return api ? { ...shell, api } : shell
  } catch {
    return undefined
  }
}
