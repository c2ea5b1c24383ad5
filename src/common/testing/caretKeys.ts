const { platform } = globalThis.navigator ?? process
const isMac = /Mac|darwin/.test(platform)
const key = (elsewhere: string, onMacs: string) => (isMac ? onMacs : elsewhere)

// The keys that move the caret. On Macs, Home and End only scroll.
export const WORD_LEFT = key('Control+ArrowLeft', 'Alt+ArrowLeft')
export const WORD_RIGHT = key('Control+ArrowRight', 'Alt+ArrowRight')
export const LINE_START = key('Home', 'Meta+ArrowLeft')
export const LINE_END = key('End', 'Meta+ArrowRight')
export const TEXT_START = key('Control+Home', 'Meta+ArrowUp')
export const TEXT_END = key('Control+End', 'Meta+ArrowDown')

/** Such a key as `userEvent.keyboard` takes it among others. */
export function typed(keys: string): string {
  const [key, ...held] = keys.split('+').reverse()
  return held.reduce((inner, modifier) => `{${modifier}>}${inner}{/${modifier}}`, `{${key}}`)
}
