import type { NativeMessage, NativeResult } from '../../src/bridge/messages.ts'
import { openFrame } from './openFrame.ts'
import type { TrafficLog } from './trafficLog.ts'

/**
 * Each device with its system. Chrome is named for all: where ProseMirror doesn't find it, the caret jumps in Chrome when a
 * colleague changes the same line.
 */
const SYSTEMS = { Android: '(Linux; Android 14)', iPhone: '(iPhone)', iPad: '(iPad)' }

export type Device = keyof typeof SYSTEMS

/** What the simulated native app does when the page asks for something; what it returns becomes the response. */
export type Answers = Record<
  string,
  (params: Record<string, unknown>) => NativeResult | Promise<NativeResult> | undefined
>

export interface NativeFrame {
  frame: HTMLIFrameElement
  view: Window
  /** Sends a command to the page, as the native app does. */
  send(cmdId: number | string, params?: Record<string, unknown>): void
  close(): void
}

interface FrameOptions {
  /** The page's file with its query, such as "email.html". */
  page: string
  device: Device
  answers: Answers
  /** Told of every message in either direction. */
  onTraffic?: TrafficLog['add']
}

/** Opens a page the way the native app does: in a web view with its own user agent and message handlers. */
export function openNativeFrame(parent: HTMLElement, options: FrameOptions): NativeFrame {
  const { frame, view, close } = openFrame(parent, options.page, page => {
    const userAgent = `Mozilla/5.0 ${SYSTEMS[options.device]} Chrome/130.0.0.0 Mobile Orvik/1.0`
    Object.defineProperty(page.navigator, 'userAgent', { get: () => userAgent })
    const jsMessage = { postMessage: (text: string) => options.onTraffic?.('to app', { cmdId: text }) }
    Object.assign(
      page,
      options.device === 'Android'
        ? { android: { onMessage: receive } }
        : { webkit: { messageHandlers: { onMessage: { postMessage: receive }, jsMessage } } },
    )
  })
  frame.className = `phone ${options.device === 'iPad' ? 'tablet' : ''}`

  async function receive(text: string) {
    const message = JSON.parse(text) as NativeMessage
    options.onTraffic?.('to app', message)
    if (Number(message.type) === 1) return
    const res = await options.answers[message.cmdId]?.(message.params ?? {})
    if (res) deliver({ id: message.id, type: 1, cmdId: message.cmdId, res })
  }

  function deliver(message: NativeMessage) {
    options.onTraffic?.('to page', message)
    view.vesk?.onMessage(JSON.stringify(message))
  }

  return {
    frame,
    view,
    send: (cmdId, params) => deliver({ id: crypto.randomUUID(), type: 0, cmdId, params }),
    close,
  }
}
