import { useState, useSyncExternalStore } from 'react'
import type { ViewPanelRequest } from '../runtimeHooks.ts'

/** A view's setting as others have stored it, until somebody changes it in this panel. Each change counts at once. */
export function useViewSetting<Value>({ subscribe, getValue, onChange }: ViewPanelRequest<Value>) {
  const stored = useSyncExternalStore(subscribe, getValue)
  const [own, setOwn] = useState<{ value: Value }>()
  function change(value: Value) {
    setOwn({ value })
    onChange(value)
  }
  return [own ? own.value : stored, change] as const
}
