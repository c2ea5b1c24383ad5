/** The web or desktop host that embeds the document editor as a sub-application. Only this file knows where it is found. */
export interface Container {
  /** The host configuration, with `_name`, the sub-application's name, and `lang`. */
  props?: Record<string, unknown>
  bus?: ContainerBus
  /** The window outside the sub-application's sandbox. */
  rawWindow?: Window
  /** Where the editor lives when the container shields its styles; the document's styles don't reach into it. */
  shadowRoot?: ShadowRoot
  /** Carries out a server request with the host's own login. */
  request?(request: {
    url: string
    method: 'GET' | 'POST'
    data?: unknown
    databaseTableId?: string
  }): Promise<unknown>
}

type ReplyCallback = (reply: unknown) => void

/** An emitted event reaches every subscriber, the emitter's own included. */
export interface ContainerBus {
  emit(event: string, payload: unknown, reply?: ReplyCallback): void
  on(event: string, handler: (payload: unknown, reply?: ReplyCallback) => void): void
  off(event: string, handler: (payload: unknown, reply?: ReplyCallback) => void): void
}

/** The name of the container's global object. */
const CONTAINER_GLOBAL = '__ORVIK_CONTAINER__'

export function getContainer(): Container | undefined {
  return (globalThis as Record<string, unknown>)[CONTAINER_GLOBAL] as Container | undefined
}
