import { getHostProps } from './hostConfiguration.ts'
import type { HostProps } from './hostProps.ts'

/** A feature is on unless the host's configuration says false under its key. */
export function isFeatureEnabled(key: string, props: HostProps | null = getHostProps()): boolean {
  return props?.[key] !== false
}

/** Whether the memo's AI features may be used. */
export function isAiAvailable(): boolean {
  return isFeatureEnabled('enableMemoAi')
}
