import type { Asked, ToHost, ToPage } from './hostEvents.ts'

/** Takes an event's bare payload, and the request's id when the host waits for an answer under it. */
export type Listener<Payload> = (payload: Payload, requestId?: string) => void

/** The only way between the document editor and its host. Which host it is decides itself at start. */
export interface HostEventBus {
  /** Sends and forgets. */
  emit<Name extends keyof ToHost>(name: Name, payload: ToHost[Name]): void
  /** Listens until the returned function, or `off` with the same listener, is called. */
  on<Name extends keyof ToPage>(name: Name, listener: Listener<ToPage[Name]>): () => void
  off<Name extends keyof ToPage>(name: Name, listener: Listener<ToPage[Name]>): void
  /** Sends and waits for the host's reply. Rejects without a host. */
  emitAsync?<Name extends keyof Asked>(name: Name, question: Question<Name>): Promise<Reply<Name>>
  /** Hands copied HTML to the native app, which asked for it under `id`. Only there. */
  copyCardHTML?(id: string, html: string): Promise<boolean>
}

type Question<Name extends keyof Asked> = Asked[Name] extends { question: infer Q } ? Q : never
type Reply<Name extends keyof Asked> = Asked[Name] extends { reply: infer R } ? R : never
