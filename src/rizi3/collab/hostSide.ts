import type { HostEventBus } from '../shell/hostBus.ts'
import type { HostProps } from '../shell/hostProps.ts'

export const hostBus: HostEventBus = null as never
export const getHostProps: () => HostProps | null = () => null
export const tokenRefresh: (options?: {
  joinInFlight?: boolean
  forceRefresh?: boolean
  onError?(error: unknown): void
}) => Promise<string | null> = async () => null
export const subscribeHostTokenPush: (onToken: (token: string) => void) => () => void = () => () => {}
export const getStoredToken: () => string | null = () => null
export const resetStoredToken: () => void = () => {}
export const reportTelemetry: (record: {
  category: string
  type: string
  scene: string
  severity: 'fatal' | 'degraded' | 'warning'
  errmsg: string
  errcode?: number
  extra?: Record<string, unknown>
}) => void = () => {}
export const Platform = { isEmbedded: () => false }
