import { make } from './make.ts'

/** Divides a room into a stage, which it returns, for the page, and a side for the host's panels. */
export function divideRoom(room: HTMLElement, panels: readonly HTMLElement[]): HTMLElement {
  const stage = make('div', { className: 'stage' })
  const divided = make('div', { className: 'divided' }, [stage, make('aside', {}, [...panels])])
  const switchSide = make('button', { className: 'switch-side', textContent: 'Host' })
  switchSide.onclick = () => {
    switchSide.textContent = divided.classList.toggle('shows-host') ? 'Page' : 'Host'
  }
  room.append(divided, switchSide)
  return stage
}
