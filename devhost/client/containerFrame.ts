import {
  CONTAINER_GLOBAL,
  type Container,
  type ContainerBus,
  type ReplyCallback,
} from '../../src/rizi3/shell/container.ts'
import type { Answers } from './nativeFrame.ts'
import { openFrame } from './openFrame.ts'
import type { TrafficLog } from './trafficLog.ts'

export interface ContainerFrame {
  frame: HTMLIFrameElement
  /** Emits an event to the page, as the container around it does. */
  send(event: string, payload?: unknown, reply?: ReplyCallback): void
  close(): void
}

interface FrameOptions extends Pick<Container, 'props' | 'request'> {
  /** The page's file, such as "index.html". */
  page: string
  /** Whether the page lives in a shadow root, out of reach of the document's styles. */
  inShadowRoot: boolean
  /** What the host does when the page emits an event; what it returns becomes the reply, when the page wants one. */
  answers?: Answers
  onTraffic?: TrafficLog['add']
  /** Gets the page's window before any of its scripts runs. */
  prepare?(page: Window): void
}

/** Opens a page the way the web and desktop hosts do: as a sub-application of a container, on its bus. */
export function openContainerFrame(parent: HTMLElement, options: FrameOptions): ContainerFrame {
  const { props, request, answers = {}, onTraffic } = options
  const bus = createBus(async (event, payload, reply) => {
    const params = payload as Record<string, unknown>
    onTraffic?.('to app', { cmdId: event, params })
    const res = await answers[event]?.(params ?? {})
    if (!reply || !res) return
    onTraffic?.('to page', { cmdId: event, type: 1, res })
    reply(res)
  })

  const { frame, close } = openFrame(parent, options.page, page => {
    options.prepare?.(page)
    showThemeIn(page)
    const shadowRoot = options.inShadowRoot ? shadowRootIn(page.document) : undefined
    const container: Container = { props, bus: bus.ofPage, rawWindow: window, shadowRoot, request }
    Object.assign(page, { [CONTAINER_GLOBAL]: container })
  })
  frame.className = 'container'

  return {
    frame,
    send(event, payload = {}, reply) {
      onTraffic?.('to page', { cmdId: event, params: payload as Record<string, unknown> })
      bus.deliver(event, payload, reply)
    },
    close,
  }
}

/** Containers say by a class whether they are dark. */
function showThemeIn(page: Window) {
  const dark = page.matchMedia('(prefers-color-scheme: dark)')
  const show = () => page.document.documentElement.classList.toggle('dark', dark.matches)
  dark.addEventListener('change', show)
  show()
}

/** Every event reaches every subscriber, the emitter's own included; the host hears what the page emits. */
function createBus(hear: ContainerBus['emit']) {
  const handlers = new Map<string, Set<Parameters<ContainerBus['on']>[1]>>()
  const deliver: ContainerBus['emit'] = (event, payload, reply) => {
    for (const handler of [...(handlers.get(event) ?? [])]) handler(payload, reply)
  }
  const ofPage: ContainerBus = {
    emit(event, payload, reply) {
      hear(event, payload, reply)
      deliver(event, payload, reply)
    },
    on(event, handler) {
      handlers.set(event, (handlers.get(event) ?? new Set()).add(handler))
    },
    off: (event, handler) => void handlers.get(event)?.delete(handler),
  }
  return { ofPage, deliver }
}

/** The shadow root exists before the page's scripts run, and stands in the page by the time they do. */
function shadowRootIn(page: Document): ShadowRoot {
  const host = page.createElement('div')
  host.style.height = '100%'
  page.addEventListener('readystatechange', () => page.body.prepend(host), { once: true })
  return host.attachShadow({ mode: 'open' })
}
