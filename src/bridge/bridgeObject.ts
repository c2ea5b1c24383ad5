import { createMessageCore, type MessageCore } from './messageCore.ts'
import type { BridgeHooks, PageBridge } from './messages.ts'

/** A bridge object carries the core behind it, for the script that builds the next one. */
type WithCore = { core?: MessageCore }

/** The message core of this page: the one behind its bridge object, else a new one. */
export function pageCore(): MessageCore {
  return (window.vesk as (PageBridge & WithCore) | undefined)?.core ?? createMessageCore()
}

/** Makes the functions the page's global bridge object. Hooks that were set on the last one stay set. */
export function publishBridge(core: MessageCore, functions: PageBridge): void {
  const hook = <Name extends keyof BridgeHooks>(name: Name): PropertyDescriptor => ({
    get: () => core.hooks[name],
    set(value: BridgeHooks[Name]) {
      core.hooks[name] = value
      // The script that sets the hook runs to its end first, so that all it needs is there.
      queueMicrotask(() => core.handWaitingOn())
    },
  })
  window.vesk = Object.defineProperties(functions, {
    core: { value: core },
    handleNativeMessage: hook('handleNativeMessage'),
    onPageShow: hook('onPageShow'),
    onPageHide: hook('onPageHide'),
  })
}
