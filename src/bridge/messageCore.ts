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

type Device = 'iPhone' | 'iPad' | 'Android'

/** What user agents call the devices. A tablet may pose as a desktop computer. */
const DEVICE_MARKS: readonly [mark: string, device: Device][] = [
  ['iPhone', 'iPhone'],
  ['iPad', 'iPad'],
  ['Android', 'Android'],
  ['Mac OS', 'iPad'],
]

/**
 * Sends messages to the native app and takes what comes back. A page has one, made by its first script; whatever
 * script builds the page's bridge object later goes on with the same one, so that nothing on its way is lost.
 */
export class MessageCore {
  device?: Device
  /** Whether the page runs inside the app. Known from the first message on. */
  inOrvik = false
  readonly callbacks = new Map<string, NativeCallbacks>()
  readonly hooks: BridgeHooks = {}
  /** Requests that no hook has taken yet, oldest first. */
  private readonly waiting: NativeMessage[] = []

  /** Asks the native app. Outside the app nothing is sent and no callback is ever called. */
  sendMessage = ({ cmdId, params, ...beside }: NativeRequest): void => {
    this.detectDevice()
    if (!cmdId || !this.device || !this.inOrvik) return
    const id = randomId()
    const { success, fail, complete } = { ...params, ...beside }
    this.callbacks.set(id, { success, fail, complete })
    this.post({ id, type: 0, cmdId, params })
  }

  /** Answers a request of the native app. */
  sendResponse = ({ id, cmdId, res }: NativeResponse): void => {
    this.detectDevice()
    if (id && cmdId) this.post({ id, type: 1, cmdId, res })
  }

  /** Takes what the native app delivers, as text or as a parsed record. */
  onMessage = (delivered: string | NativeMessage): void => {
    const message = parse(delivered)
    if (!message?.id) return
    if (same(message.type, 1)) this.settle(message)
    else if (same(message.type, 0)) this.take(message)
  }

  /** Hands waiting requests to the page's hook, once it has one. */
  handWaitingOn(): void {
    while (this.hooks.handleNativeMessage && this.waiting.length) {
      const message = this.waiting.shift()!
      guarded(() => this.hooks.handleNativeMessage?.(message))
    }
  }

  private detectDevice() {
    const { userAgent } = navigator
    if (this.device || !userAgent) return
    this.device = DEVICE_MARKS.find(([mark]) => userAgent.includes(mark))?.[1]
    this.inOrvik = userAgent.includes('Orvik')
  }

  private post(message: NativeMessage) {
    // Functions among the params are the page's callbacks; JSON leaves them out.
    const text = JSON.stringify(message)
    try {
      if (this.device === 'Android') window.android?.onMessage?.(text)
      else if (this.device) window.webkit?.messageHandlers?.onMessage?.postMessage(text)
    } catch {
      // Whoever needs an answer sets a time-out; there is nobody else to tell.
    }
  }

  private settle({ id, cmdId, ...message }: NativeMessage) {
    const res = message.res ?? {}
    const pending = this.callbacks.get(id)
    this.callbacks.delete(id)
    const reached = !same(cmdId, HTTP_REQUEST) || same((res.data as HttpOutcome | undefined)?.statusCode, 0)
    const outcome = same(res.code, 0) && reached ? pending?.success : pending?.fail
    guarded(() => outcome?.(res))
    guarded(() => pending?.complete?.(res))
  }

  private take(message: NativeMessage) {
    if (message.cmdId === PAGE_SHOWN) guarded(() => this.hooks.onPageShow?.())
    else if (message.cmdId === PAGE_HIDDEN) guarded(() => this.hooks.onPageHide?.())
    else {
      this.waiting.push(message)
      this.handWaitingOn()
    }
  }
}

interface HttpOutcome {
  statusCode?: number | string
}

function parse(delivered: string | NativeMessage): NativeMessage | undefined {
  if (typeof delivered !== 'string') return delivered
  try {
    return JSON.parse(delivered)
  } catch {
    return undefined
  }
}

/** Some apps write numbers as text. */
function same(value: unknown, number: number): boolean {
  return value === number || value === String(number)
}

/** One fault in a page's callback must not keep the others from being called. */
function guarded(call: () => void) {
  try {
    call()
  } catch (error) {
    console.error('[vesk] callback error', error)
  }
}
