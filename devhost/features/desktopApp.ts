import type { DesktopApi } from '../../src/rizi3/shell/desktopShell.ts'
import { isDesktop } from '../client/desktopPage.ts'
import { openHostPanel } from '../client/hostPanel.ts'
import type { HostFeature } from '../feature.ts'

type Listener = (event: unknown) => void

const listeners: Record<'available' | 'progress' | 'downloaded' | 'error', Listener[]> = {
  available: [],
  progress: [],
  downloaded: [],
  error: [],
}
const update = { version: '1.7.0', releaseNotes: 'Databases open twice as fast' }
let result: object = {}

const api: DesktopApi = {
  updater: {
    onUpdateAvailable: listener => void listeners.available.push(listener),
    onDownloadProgress: listener => void listeners.progress.push(listener),
    onUpdateDownloaded: listener => void listeners.downloaded.push(listener),
    onUpdateError: listener => void listeners.error.push(listener),
    getUpdateResult: () => result,
    quitAndInstall: () =>
      openHostPanel('Desktop app', ['It restarts into the update.'], {
        'Start again': () => location.reload(),
      }),
  },
}
if (isDesktop) window.orvikDesktop = { api }

const fire = (name: keyof typeof listeners, event: unknown) => () => {
  for (const listener of listeners[name]) listener(event)
}

export const desktopApp: HostFeature = {
  title: 'Desktop app',
  configuration: () => (isDesktop ? { appVersion: '1.6.0' } : {}),
  answers: () => ({ 'memo:system-audio:invoke': () => ({ ok: true }) }),
  buttons: () => [
    {
      label: 'Desktop shell',
      isOn: () => isDesktop,
      run: () => location.assign(`${location.pathname}${isDesktop ? '' : '?desktop'}${location.hash}`),
    },
    ...(isDesktop
      ? [
          { label: 'Find an update', run: fire('available', update) },
          {
            label: 'Download it',
            run() {
              fire('progress', { percent: 50 })()
              result = { ...update, downloaded: true }
              fire('downloaded', update)()
            },
          },
          { label: 'Let the update fail', run: fire('error', new Error('The disk is full')) },
          {
            label: 'Close the newest editor',
            run: () => [...document.querySelectorAll('iframe')].at(-1)?.remove(),
          },
        ]
      : []),
  ],
}
