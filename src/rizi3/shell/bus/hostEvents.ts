/**
 * What the editor and its host say to each other, by event name. Each area adds its own events in its own folder:
 *
 *     declare module '../shell/hostEvents' {
 *       interface ToHost { 'editor.comment.count': { count: number } }
 *     }
 */

/** Events that the editor sends: name and payload. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by each area
export interface ToHost {}

/** Events and commands that reach the editor: name and payload. */
export interface ToPage {
  'toolbar.command.block': ToolbarCommand
  'toolbar.command.atomic': ToolbarCommand
  /** A new access token, pushed by the host. */
  'auth.token.update': { token?: string; expiresAt?: number }
}

/** Questions that the editor asks the host and whose answer it awaits. */
export interface Asked {
  'auth.token.update': { question: { forceRefresh?: true }; reply: { token?: string; expiresAt?: number } }
}

/** One button of the host's toolbar or menus. Many share an event, so the command's own id comes with it. */
export interface ToolbarCommand {
  commandId: string
  payload: Record<string, unknown>
  /** "host" when the editor sent the command to itself in the host's name. */
  invokeSource?: string
}

/** Takes an event's bare payload, and the request's id when the host waits for an answer under it. */
export type Listener<Payload> = (payload: Payload, requestId?: string) => void

/** The only way between the document editor and its host. */
export interface HostEventBus {
  /** Sends and forgets. */
  emit<Name extends keyof ToHost>(name: Name, payload: ToHost[Name]): void
  /** Listens until the returned function, or `off` with the same listener, is called. */
  on<Name extends keyof ToPage>(name: Name, listener: Listener<ToPage[Name]>): () => void
  off<Name extends keyof ToPage>(name: Name, listener: Listener<ToPage[Name]>): void
  /** Sends and waits for the host's reply, whatever it says. Rejects without a host. */
  emitAsync<Name extends keyof Asked>(name: Name, question: Question<Name>): Promise<Reply<Name>>
  /** Hands copied HTML to the native app, which asked for it under `id`. Only there. */
  copyCardHTML?(id: string, html: string): Promise<boolean>
}

type Question<Name extends keyof Asked> = Asked[Name] extends { question: infer Q } ? Q : never
type Reply<Name extends keyof Asked> = Asked[Name] extends { reply: infer R } ? R : never
