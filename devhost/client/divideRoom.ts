import { make } from './make.ts'

/** Divides a room into a stage, which it returns, for the page, and a side for the host's panels. */
export function divideRoom(room: HTMLElement, panels: readonly HTMLElement[]): HTMLElement {
  const stage = make('div', { className: 'stage' })
  room.append(make('div', { className: 'divided' }, [stage, make('aside', {}, [...panels])]))
  return stage
}
