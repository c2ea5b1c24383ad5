import { isApple } from '../isApple.ts'

const APPLE_KEYS: Record<string, string> = { mod: '⌘', meta: '⌘', ctrl: '⌃', alt: '⌥', shift: '⇧' }
const OTHER_KEYS: Record<string, string> = { mod: 'Ctrl', meta: 'Win' }
const NAMED_KEYS: Record<string, string> = {
  enter: '↵',
  backspace: '⌫',
  delete: 'Del',
  escape: 'Esc',
  arrowup: '↑',
  arrowdown: '↓',
  arrowleft: '←',
  arrowright: '→',
}

/** The keys of a shortcut such as "mod+shift+h" as the keyboard in use calls them. */
export function shortcutLabels(shortcut: string, platform?: string): string[] {
  const keys = { ...NAMED_KEYS, ...(isApple(platform) ? APPLE_KEYS : OTHER_KEYS) }
  return shortcut
    .toLowerCase()
    .split('+')
    .filter(Boolean)
    .map(key => keys[key] ?? key[0].toUpperCase() + key.slice(1))
}
