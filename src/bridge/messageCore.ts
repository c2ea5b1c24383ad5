import { randomId } from '../common/randomId.ts'
import type {
  BridgeHooks,
  NativeCallbacks,
  NativeMessage,
  NativeRequest,
  NativeResponse,
} from './messages.ts'

const PAGE_SHOWN = 1400
const PAGE_HIDDEN = 1401
const HTTP_REQUEST = 1100

const CALLBACKS = ['success', 'fail', 'complete'] as const

type Device = 'iPhone' | 'iPad' | 'Android'

/** What user agents call the devices. A tablet may pose as a desktop computer. */
const DEVICE_MARKS: readonly [mark: string, device: Device][] = [
  ['iPhone', 'iPhone'],
  ['iPad', 'iPad'],
  ['Android', 'Android'],
  ['Mac OS', 'iPad'],
]

export interface MessageCore {
  /** Asks the native app. Outside the app nothing is sent and no callback is ever called. */
  sendMessage(request: NativeRequest): void
  /** Answers a request of the native app. */
  sendResponse(response: NativeResponse): void
  /** Takes what the native app delivers, as text or as a parsed record. */
  onMessage(message: string | NativeMessage): void
  /** The device, once known, and whether the page runs inside the app. */
  getDeviceInfo(): { device?: Device; inOrvik: boolean }
  /** The page's own functions; see `BridgeHooks`. */
  readonly hooks: BridgeHooks
  /** Hands requests that came too early to the page's hook, once it has one. */
  handWaitingOn(): void
}

/**
 * Sends messages to the native app and takes what comes back. A page has one core, made by its first script; whatever
 * script builds the page's bridge object later goes on with it, so that nothing on its way is lost.
 */
export function createMessageCore(): MessageCore {
  const callbacks = new Map<string, NativeCallbacks>()
  const hooks: BridgeHooks = {}
  const waiting: NativeMessage[] = []
  let device: Device | undefined
  let inOrvik = false

  function detectDevice() {
    const { userAgent } = navigator
    if (device || !userAgent) return
    device = DEVICE_MARKS.find(([mark]) => userAgent.includes(mark))?.[1]
    inOrvik = userAgent.includes('Orvik')
  }

  function post(message: NativeMessage) {
    // Functions among the params are the page's callbacks; JSON leaves them out.
    const text = JSON.stringify(message)
    try {
      if (device === 'Android') window.android?.onMessage?.(text)
      else if (device) window.webkit?.messageHandlers?.onMessage?.postMessage(text)
    } catch {
      // Whoever needs an answer sets a time-out; there is nobody else to tell.
    }
  }

  function settle(message: NativeMessage) {
    const { success, fail, complete } = callbacks.get(message.id) ?? {}
    callbacks.delete(message.id)
    const res = message.res ?? {}
    const http = res.data as { statusCode?: unknown } | undefined
    const succeeded =
      isNumber(res.code, 0) && (!isNumber(message.cmdId, HTTP_REQUEST) || isNumber(http?.statusCode, 0))
    guarded(() => (succeeded ? success : fail)?.(res))
    guarded(() => complete?.(res))
  }

  function take(message: NativeMessage) {
    if (message.cmdId === PAGE_SHOWN) guarded(() => hooks.onPageShow?.())
    else if (message.cmdId === PAGE_HIDDEN) guarded(() => hooks.onPageHide?.())
    else {
      waiting.push(message)
      handWaitingOn()
    }
  }

  function handWaitingOn() {
    while (hooks.handleNativeMessage && waiting.length) {
      const message = waiting.shift()!
      guarded(() => hooks.handleNativeMessage?.(message))
    }
  }

  return {
    sendMessage({ cmdId, params, ...beside }) {
      detectDevice()
      if (!cmdId || !device || !inOrvik) return
      const id = randomId()
      // Events expect no answer: nothing of them is kept.
      const given = CALLBACKS.map(name => [name, beside[name] ?? params?.[name]] as const)
      const functions = given.filter(([, callback]) => typeof callback === 'function')
      if (functions.length) callbacks.set(id, Object.fromEntries(functions))
      post({ id, type: 0, cmdId, params })
    },
    sendResponse({ id, cmdId, res }) {
      detectDevice()
      if (id && cmdId) post({ id, type: 1, cmdId, res })
    },
    onMessage(delivered) {
      const message = parsed(delivered)
      if (!message?.id) return
      if (isNumber(message.type, 1)) settle(message)
      else if (isNumber(message.type, 0)) take(message)
    },
    getDeviceInfo() {
      detectDevice()
      return { device, inOrvik }
    },
    hooks,
    handWaitingOn,
  }
}

function parsed(delivered: string | NativeMessage): NativeMessage | undefined {
  if (typeof delivered !== 'string') return delivered
  try {
    return JSON.parse(delivered)
  } catch {
    return undefined
  }
}

/** Some apps write numbers as text. */
function isNumber(value: unknown, number: number): boolean {
  return value === number || value === String(number)
}

/** One fault in a page's function must not keep the others from being called. */
function guarded(call: () => void) {
  try {
    call()
  } catch (error) {
    console.error('[vesk] callback error', error)
  }
}
