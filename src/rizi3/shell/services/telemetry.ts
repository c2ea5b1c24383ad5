import { hostBus } from '../bus/hostBus.ts'

/** Something that went wrong, for those who look after the product. */
interface TelemetryRecord {
  category: 'system' | 'editor' | 'collab'
  /** What happened, in PascalCase. */
  type: string
  /** Where it happened. */
  scene: string
  severity: 'fatal' | 'degraded' | 'warning'
  errmsg: string
  errcode?: number
  extra?: Record<string, unknown>
}

declare module '../bus/hostEvents.ts' {
  interface ToHost {
    'telemetry.report': TelemetryRecord
  }
}

/** Hands a record to the host. Never throws and never waits; whoever reports a frequent kind limits it. */
export function reportTelemetry(record: TelemetryRecord): void {
  try {
    hostBus.emit('telemetry.report', record)
  } catch (error) {
    console.warn('[telemetry]', record.type, error)
  }
}

/** Marks a point of the start-up on the page's timeline. */
export function markMilestone(name: string, fields: Record<string, unknown> = {}): void {
  performance.mark(name, { detail: fields })
}
