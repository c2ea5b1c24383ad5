import { lazy } from 'react'
import { retryImport } from '../shell/retryImport.ts'

const tools: (() => Promise<unknown>)[] = []

/** A component that loads when it is first drawn. Without a connection it appears once that is back: `lazy` keeps a failure. */
export const onDemand: typeof lazy = load => lazy(() => retryImport(load))

/** The same for small tools of a memo, which are to be at hand without a connection: `loadTools` loads them ahead. */
export const toolOnDemand: typeof lazy = load => {
  loadWithTools(load)
  return onDemand(load)
}

/** Has `loadTools` load what a small tool needs, too. */
export function loadWithTools(load: () => Promise<unknown>) {
  tools.push(load)
}

/** What fails now is tried again when it is needed. */
export function loadTools() {
  for (const load of tools) load().catch(() => {})
}
