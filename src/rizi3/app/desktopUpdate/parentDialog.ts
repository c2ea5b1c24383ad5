import { parentWindow } from './hostWindow.ts'
import { injectParentScript } from './parentScripts.ts'
import { type DesktopUpdateConfig, reasonAgainstPrompt } from './updateConfig.ts'
import dialogScript from './updateDialog.js?raw'
import { versionOf } from './updateInfo.ts'

interface DialogTexts {
  title: string
  hint: string
  primaryLabel: string
  forceUpdate: boolean
}

declare global {
  interface Window {
    __memoOpenUpdateModal?(texts: DialogTexts): void
    __memoCloseUpdateModal?(): void
    __memoFireUpdateNotification?(notification: object): void
  }
}

const log = (...words: unknown[]) => console.log('[memo-update]', ...words)

export function buildUpdateDialogTexts({ title, content, forceUpdate }: DesktopUpdateConfig): DialogTexts {
  return { title, hint: content, primaryLabel: 'Restart Now', forceUpdate }
}

/** Puts the dialog into the host's main window, ready to be opened. */
export function preinstallParentUpdateInfra(): boolean {
  if (!parentWindow()) {
    log('preinstallParentUpdateInfra: no usable parent window')
    return false
  }
  const isInstalled = injectParentScript('desktop_update_dialog', () => dialogScript)
  log('preinstallParentUpdateInfra: installer attached', isInstalled)
  return isInstalled
}

/** Asks the user, in the host's main window, to restart into the update. Gives whether they are being asked. */
export function openParentUpdateWindow(
  info: unknown,
  config: DesktopUpdateConfig,
  appVersion?: string,
): boolean {
  const refuse = (reason: string, ...details: unknown[]) => {
    log(`openParentUpdateWindow: ${reason}`, ...details)
    return false
  }
  const objection = reasonAgainstPrompt(config, appVersion)
  if (objection) return refuse('blocked by eligibility', appVersion, objection)
  const target = parentWindow()
  if (!target) return refuse('no usable parent window')
  if (!preinstallParentUpdateInfra()) return refuse('parent installer injection failed')
  try {
    if (typeof target.__memoOpenUpdateModal !== 'function')
      return refuse('__memoOpenUpdateModal not a function')
    const texts = buildUpdateDialogTexts(config)
    const { title, hint, forceUpdate } = texts
    log('openParentUpdateWindow invoking opener', { forceUpdate })
    target.__memoOpenUpdateModal(texts)
    notify(target, { title, hint, version: versionOf(info), forceUpdate })
    return true
  } catch (error) {
    console.warn('[memo-update] openParentUpdateWindow failed', error)
    return false
  }
}

function notify(target: Window, notification: object) {
  try {
    target.__memoFireUpdateNotification?.(notification)
  } catch (error) {
    console.warn('[memo-update] openParentUpdateWindow notification failed', error)
  }
}

export function closeParentUpdateWindow(): void {
  try {
    const close = parentWindow()?.__memoCloseUpdateModal
    if (!close) return
    log('closeParentUpdateWindow')
    close()
  } catch (error) {
    console.warn('[memo-update] closeParentUpdateWindow failed', error)
  }
}
