import { isRecord } from '../../../common/isRecord.ts'
import { getHostProps, subscribeHostProps } from '../../shell/config/hostConfiguration.ts'
import { getDownloadThrottle, recordDownload } from './downloadRecord.ts'
import { inspectParentWindow, sharedWindow } from './hostWindow.ts'
import {
  closeParentUpdateWindow,
  openParentUpdateWindow,
  preinstallParentUpdateInfra,
} from './parentDialog.ts'
import { injectParentRemoteScript } from './parentScripts.ts'
import { type DesktopUpdateConfig, reasonAgainstPrompt, resolveDesktopUpdateConfig } from './updateConfig.ts'
import { getUpdateResult, updateErrorText } from './updateInfo.ts'
import { bindParentUpdaterListeners, type UpdateHandlers } from './updaterListeners.ts'
import { DesktopUpdateStore } from './updateStore.ts'

/** Asks people in the desktop app to restart once an update is there. Several editors in one window ask once. */
export function startDesktopUpdates(given?: Partial<DesktopUpdateConfig>): { stop(): void } {
  const config = resolveDesktopUpdateConfig(given)
  const store = new DesktopUpdateStore()
  let checkedAt = Number.NEGATIVE_INFINITY
  const appVersion = () => getHostProps()?.appVersion

  const handlers: UpdateHandlers = {
    onAvailable: info => void store.write({ status: 'available', info }),
    onProgress: () => void store.write({ status: 'downloading' }),
    onDownloaded(event) {
      const info = event ?? store.read().info
      store.write({ status: 'downloaded', info })
      askToRestart(info)
    },
    onError(event) {
      const error = updateErrorText(event)
      console.warn('[memo-update]', error)
      store.write({ status: 'failed', error })
      closeParentUpdateWindow()
      store.releaseModalOwner()
    },
  }

  function askToRestart(info: unknown) {
    if (getDownloadThrottle().throttled || !store.tryAcquireModalOwner()) return
    if (openParentUpdateWindow(info, config, appVersion())) recordDownload()
    else store.releaseModalOwner()
  }

  /** An update may have been downloaded before any editor was open to hear of it. */
  async function check() {
    const isRecent = Date.now() - checkedAt < config.minCheckIntervalMs
    if (isRecent || reasonAgainstPrompt(config, appVersion()) || !store.tryAcquireOwner()) return
    checkedAt = Date.now()
    const result = await getUpdateResult()
    if (isRecord(result) && result.downloaded === true) handlers.onDownloaded(result)
    store.releaseOwner()
  }

  bindParentUpdaterListeners(handlers)
  // The editor that heard the shell has closed: another one takes its place.
  const leaveStore = store.subscribe(() => {
    if (!sharedWindow().__memoDesktopUpdateHandlers) bindParentUpdaterListeners(handlers)
  })
  preinstallParentUpdateInfra()
  const { accessible, isLikelyMainTab } = inspectParentWindow()
  if (config.escapeScriptUrl && accessible && isLikelyMainTab)
    injectParentRemoteScript('desktop_update_escape', config.escapeScriptUrl, config)

  // The account and the version may become known later.
  const checkSoon = () => {
    clearTimeout(timer)
    timer = setTimeout(check, config.checkDelayMs)
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  const leaveHost = config.autoCheck ? subscribeHostProps(checkSoon) : () => {}
  if (config.autoCheck) checkSoon()

  function stop() {
    removeEventListener('pagehide', stop)
    clearTimeout(timer)
    leaveHost()
    leaveStore()
    const target = sharedWindow()
    if (target.__memoDesktopUpdateHandlers === handlers) target.__memoDesktopUpdateHandlers = undefined
    store.releaseOwner()
    store.releaseModalOwner()
    // Tells the others, also where nothing was to release.
    store.write({})
    store.dispose()
  }
  addEventListener('pagehide', stop)
  return { stop }
}
