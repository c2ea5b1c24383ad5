import { getDesktopShell } from '../../shell/desktopShell.ts'
import { sharedWindow } from './hostWindow.ts'

export type UpdateHandlers = Record<
  'onAvailable' | 'onProgress' | 'onDownloaded' | 'onError',
  (event: unknown) => void
>

declare global {
  interface Window {
    __memoDesktopUpdateHandlers?: UpdateHandlers
    __memoDesktopUpdateListenersBound?: boolean
    /** The host's own reaction to a finished download. */
    __memoHandleDownloaded?(event: unknown): void
  }
}

/** Lets these handlers hear the shell's updaters, in place of those of earlier editors. The shell is bound once per window. */
export function bindParentUpdaterListeners(handlers: UpdateHandlers): () => void {
  const target = sharedWindow()
  target.__memoDesktopUpdateHandlers = handlers
  const api = getDesktopShell()?.api
  if (target.__memoDesktopUpdateListenersBound || !api) return () => {}
  target.__memoDesktopUpdateListenersBound = true

  // These outlive this page, so they do nothing that needs its document.
  const dispatch = (name: keyof UpdateHandlers) => (event: unknown) => {
    try {
      target.__memoDesktopUpdateHandlers?.[name](event)
    } catch (error) {
      console.warn('[memo-update] listener dispatch failed', error)
    }
    if (name !== 'onDownloaded') return
    try {
      target.__memoHandleDownloaded?.(event)
    } catch (error) {
      console.warn('[memo-update] parent fallback dispatch failed', error)
    }
  }
  const { updater, squirrelUpdater } = api
  updater?.onUpdateAvailable?.(dispatch('onAvailable'))
  updater?.onDownloadProgress?.(dispatch('onProgress'))
  updater?.onUpdateDownloaded?.(dispatch('onDownloaded'))
  updater?.onUpdateError?.(dispatch('onError'))
  squirrelUpdater?.on?.('squirrel-updater:available', dispatch('onAvailable'))
  squirrelUpdater?.on?.('squirrel-updater:downloaded', dispatch('onDownloaded'))
  squirrelUpdater?.on?.('squirrel-updater:error', dispatch('onError'))
  console.log('[memo-update] updater listeners bound on parent window (singleton)')
  return () => {}
}
