import { reportTelemetry } from '../../shell/services/telemetry.ts'

/** What goes wrong with a connection, as telemetry names it. */
export type ConnectionTrouble =
  | 'ws-recording-publication-snapshot-failed'
  | 'ws-reconnect-failed'
  | 'ws-token-refresh-failed'
  | 'ws-auth-failed'

interface Trouble {
  kind: ConnectionTrouble
  localId: string
  extra?: Record<string, unknown>
}

/** Reports an error. Equal ones are told apart by `dedupeKey`. */
export function reportWsException({ kind, localId, extra }: Trouble, error: unknown, dedupeKey = '') {
  if (!admit(`${kind}:${localId}:${dedupeKey}`)) return
  reportTelemetry({
    category: 'collab',
    scene: 'ws',
    type: typeName(kind),
    severity: kind === 'ws-auth-failed' ? 'fatal' : 'degraded',
    errmsg: messageOf(error) || kind,
    errcode: extra?.statusCode as number | undefined,
    extra: { kind, localId, ...extra },
  })
}

/** Reports a plain message. */
export function reportWsMessage({ kind, localId, extra }: Trouble, message: string) {
  if (!admit(`${kind}:${localId}`)) return
  reportTelemetry({
    category: 'collab',
    scene: 'ws',
    type: typeName(kind),
    severity: 'warning',
    errmsg: message,
    extra: { kind, localId, ...extra },
  })
}

const WINDOW = 60_000
const lastReports = new Map<string, number>()

function admit(key: string): boolean {
  const now = Date.now()
  if (now - (lastReports.get(key) ?? -WINDOW) < WINDOW) return false
  lastReports.set(key, now)
  return true
}

/** "ws-auth-failed" becomes "WsAuthFailed". */
function typeName(kind: ConnectionTrouble): string {
  return kind
    .split('-')
    .map(word => word[0].toUpperCase() + word.slice(1))
    .join('')
}

function messageOf(error: unknown): string {
  if (error && typeof error === 'object' && 'message' in error) return String(error.message)
  return error === undefined || error === null ? '' : String(error)
}
