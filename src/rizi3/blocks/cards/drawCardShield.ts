import { part } from '../../ui/part.ts'

/** Lies over a card while the memo is in quick mode: the card neither opens nor gets selected. */
export function drawCardShield(): HTMLElement {
  const shield = part('div', 'card-shield', [], {
    contenteditable: 'false',
    'aria-hidden': 'true',
    'data-quick-mode-shield': '',
  })
  const swallow = (event: Event) => {
    event.preventDefault()
    event.stopPropagation()
  }
  for (const name of ['touchend', 'mousedown', 'click'])
    shield.addEventListener(name, swallow, { passive: false })
  shield.addEventListener('pointerdown', event => event.stopPropagation())
  return shield
}
