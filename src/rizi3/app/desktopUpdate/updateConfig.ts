import { isRecord } from '../../../common/isRecord.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'

const DEFAULTS = {
  enabled: true,
  /** Looks by itself whether an update waits. */
  autoCheck: true,
  autoDownload: true,
  /** The dialog can't be put off. */
  forceUpdate: false,
  checkDelayMs: 1200,
  minCheckIntervalMs: 60_000,
  /** Versions of the desktop app that are told of updates. */
  fromVersions: ['1.6.0'] as readonly string[],
  /** Accounts that are told; none named means all. */
  accountIds: [] as readonly string[],
  title: 'Orvik Update Available',
  content:
    'This update includes important improvements and fixes that help Orvik run smoothly. We recommend restarting now to apply it — your work will be restored automatically.',
  /** A script of the host's for its main window. */
  escapeScriptUrl: '',
  escapeScriptAllowedOrigins: [] as readonly string[],
  escapeScriptIntegrity: '',
}

export type DesktopUpdateConfig = typeof DEFAULTS

declare global {
  interface Window {
    __MEMO_DESKTOP_UPDATE_CONFIG__?: unknown
  }
}

/** The defaults, overridden by what the device stores, then by the page's own setting, then by the caller's. */
export function resolveDesktopUpdateConfig(given: Partial<DesktopUpdateConfig> = {}): DesktopUpdateConfig {
  // Whoever can write the address of a script into the storage must not be able to vouch for it too.
  const { escapeScriptAllowedOrigins, escapeScriptIntegrity, ...stored } = read(storedConfig())
  return { ...DEFAULTS, ...stored, ...read(window.__MEMO_DESKTOP_UPDATE_CONFIG__), ...read(given) }
}

function storedConfig(): unknown {
  try {
    return JSON.parse(localStorage.getItem('memo.desktopUpdate.config') ?? 'null')
  } catch {
    return null
  }
}

/** The settings that are what they should be. */
function read(source: unknown): Partial<DesktopUpdateConfig> {
  if (!isRecord(source)) return {}
  const fits = (value: unknown, usual: unknown) =>
    Array.isArray(usual)
      ? Array.isArray(value) && value.every(each => typeof each === 'string')
      : typeof value === typeof usual
  return Object.fromEntries(
    Object.entries(DEFAULTS).flatMap(([key, usual]) =>
      fits(source[key], usual) ? [[key, source[key]]] : [],
    ),
  )
}

/** Why this person isn't told of updates; nothing when they are. */
export function reasonAgainstPrompt(config: DesktopUpdateConfig, appVersion = ''): string | undefined {
  const { enabled, fromVersions, accountIds } = config
  if (!enabled) return 'disabled'
  if (!fromVersions.includes(appVersion)) return 'another version'
  const isMeant = !accountIds.length || accountIds.includes(getHostProps()?.accountId ?? '')
  return isMeant ? undefined : 'another account'
}
