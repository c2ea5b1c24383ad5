import { type ReactNode, useEffect } from 'react'
import { followHostProps, type OfflineIntake } from './hostPropsSources.ts'

/**
 * Keeps the host's configuration current while it is mounted: `useHostProps` gives it to components, `getHostProps` to
 * the rest. It begins after everything inside has begun to listen, so that no early command of the host is missed.
 */
export function HostPropsProvider({ children, offline }: { children: ReactNode; offline?: OfflineIntake }) {
  useEffect(() => followHostProps(offline), [offline])
  return children
}
