import { createEmitter } from '../../../common/createEmitter.ts'
import type { RemoteBridge } from './remoteBridge.ts'

/**
 * Follows a value that the host publishes over a remote bridge by calling `setSharedState` with its name, and gives when
 * `getSharedState` is called. Returns what tells the latest value and calls back after each change.
 */
export function createSharedStateReader(bridge: RemoteBridge) {
  const values = new Map<string, unknown>()
  const changes = createEmitter()
  const set = (name: string, value: unknown) => {
    values.set(name, value)
    changes.emit()
  }
  bridge.implement({ setSharedState: set })
  return {
    read<Value>(name: string, initial: Value): Value {
      if (!values.has(name)) {
        values.set(name, undefined)
        bridge.call.getSharedState(name).then(
          value => values.get(name) === undefined && set(name, value),
          () => console.warn('[remote-bridge] The host gives no state', name),
        )
      }
      return (values.get(name) as Value | undefined) ?? initial
    },
    subscribe: changes.subscribe,
  }
}
