import { type ReactNode, useEffect, useState } from 'react'
import { followHostProps, type OfflineIntake } from './hostPropsSources.ts'

/**
 * Keeps the host's configuration current while it is mounted: `useHostProps` gives it to components, `getHostProps` to
 * the rest. It begins after everything inside has begun to listen, so that no early command of the host is missed.
 */
export function HostPropsProvider({ children, offline }: { children: ReactNode; offline?: OfflineIntake }) {
  const [intake] = useState(offline)
  useEffect(() => followHostProps(intake), [intake])
  return children
}
