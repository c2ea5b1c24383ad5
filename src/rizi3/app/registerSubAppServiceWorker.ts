import { Platform } from '../shell/platform.ts'

/** Lets the browser keep the editor's files where a page of another site shows it in a frame. */
export function registerSubAppServiceWorker() {
  try {
    const reason = reasonAgainst()
    if (reason) return console.log('[sw] not registered:', reason)
    const script = new URL('serviceWorker.js', document.baseURI)
    const scope = new URL('./', document.baseURI)
    if (script.origin !== location.origin)
      return console.log('[sw] not registered: another origin', scope.href)
    navigator.serviceWorker.addEventListener('controllerchange', () => console.log('[sw] controlling'))
    navigator.serviceWorker.register(script, { scope: scope.href }).then(followLife, warn)
  } catch (error) {
    warn(error)
  }
}

function reasonAgainst(): string | undefined {
  if (!('serviceWorker' in navigator)) return 'the browser has none'
  if (Platform.isEmbedded()) return 'the container has its own'
  if (!location.origin || location.origin === 'null') return 'the page has no origin'
  if (window.parent === window) return 'the page stands alone'
  if (new URL(document.referrer).hostname === location.hostname)
    return 'the page around it is of the same host'
}

function followLife(registration: ServiceWorkerRegistration) {
  registration.addEventListener('updatefound', () => {
    const worker = registration.installing
    const isUpdate = Boolean(navigator.serviceWorker.controller)
    worker?.addEventListener('statechange', () => console.log('[sw]', worker.state, { isUpdate }))
  })
}

function warn(error: unknown) {
  console.warn('[sw]', error)
}
