import { CONTAINER_GLOBAL, type Container, type ContainerBus } from '../shell/container.ts'

/** The container around a page under test. */
export interface TestContainer {
  container: Container
  /** What the page emitted, oldest first. */
  emitted: { event: string; payload: unknown }[]
  /** What the host replies to a question of the page, by event. Without an entry it never answers. */
  replies: Record<string, unknown>
  /** Emits an event of the host. */
  send(event: string, payload?: unknown, reply?: (answer: unknown) => void): void
}

/** Puts a container around this page, in place of the last one. Call it before the page first uses its host bus. */
export function openTestContainer(props: Record<string, unknown> = {}): TestContainer {
  const handlers = new Map<string, Set<Parameters<ContainerBus['on']>[1]>>()
  const send: TestContainer['send'] = (event, payload, reply) => {
    for (const handler of [...(handlers.get(event) ?? [])]) handler(payload, reply)
  }
  const emitted: TestContainer['emitted'] = []
  const replies: TestContainer['replies'] = {}
  const bus: ContainerBus = {
    emit(event, payload, reply) {
      emitted.push({ event, payload })
      send(event, payload, reply)
      if (event in replies) reply?.(replies[event])
    },
    on: (event, handler) => void handlers.set(event, (handlers.get(event) ?? new Set()).add(handler)),
    off: (event, handler) => void handlers.get(event)?.delete(handler),
  }
  const container: Container = { props, bus }
  Object.assign(globalThis, { [CONTAINER_GLOBAL]: container })
  return { container, emitted, replies, send }
}
