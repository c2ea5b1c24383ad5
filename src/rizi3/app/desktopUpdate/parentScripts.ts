import { parentWindow } from './hostWindow.ts'
import type { DesktopUpdateConfig } from './updateConfig.ts'

type Marked = Window & Record<string, unknown>

/** Runs a script in the host's window, once for each key. Gives whether it has run. */
export function injectParentScript(key: string, source: () => string, target = parentWindow()): boolean {
  try {
    if (!target) return false
    const marker = `__memo_parent_injected_${key}__`
    if ((target as Marked)[marker]) return true
    const script = target.document.createElement('script')
    script.textContent = [
      ';(function(){',
      `if (window[${JSON.stringify(marker)}]) return`,
      `window[${JSON.stringify(marker)}] = true`,
      source(),
      '})();',
    ].join('\n')
    place(script, target.document)
    script.remove()
    // The host's content security policy may forbid inline scripts, which only its console tells.
    return (target as Marked)[marker] === true
  } catch (error) {
    console.warn('[desktop-update-parent-injector] inject failed', error)
    return false
  }
}

/** Loads the configured script into the host's window: only from an allowed origin, and only with the content that was agreed on. */
export function injectParentRemoteScript(
  key: string,
  address: string,
  config: Pick<DesktopUpdateConfig, 'escapeScriptAllowedOrigins' | 'escapeScriptIntegrity'>,
  target = parentWindow(),
): boolean {
  try {
    const url = address.trim()
    if (!url || !target) return false
    const marker = `__memo_parent_remote_injected_${key}__`
    const marked = target as Marked
    if (marked[marker]) return true
    const { escapeScriptAllowedOrigins: origins, escapeScriptIntegrity: integrity } = config
    if (!integrity || !origins.includes(new URL(url).origin)) {
      console.warn('[desktop-update-parent-injector] script refused', url)
      return false
    }
    const script = target.document.createElement('script')
    Object.assign(script, { async: true, src: url, integrity, crossOrigin: 'anonymous' })
    script.dataset.source = 'memo-desktop-update-escape'
    const mark = (isLoaded: boolean) => () => {
      marked[marker] = isLoaded
    }
    script.onload = mark(true)
    script.onerror = mark(false)
    mark(true)()
    place(script, target.document)
    return true
  } catch (error) {
    console.warn('[desktop-update-parent-injector] remote inject failed', error)
    return false
  }
}

const place = (script: HTMLScriptElement, { head, documentElement }: Document) =>
  (head ?? documentElement).append(script)
