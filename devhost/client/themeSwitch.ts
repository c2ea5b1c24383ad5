import { choice } from './choice.ts'
import { make } from './make.ts'

const THEMES = { '': 'As the system', light: 'Light', dark: 'Dark' }
const KEY = 'host-theme'

/** Shows this page, and with it the pages in its frames, in light or dark. */
export function themeSwitch(): HTMLElement {
  const show = (theme: keyof typeof THEMES) => {
    document.documentElement.style.colorScheme = theme
    localStorage.setItem(KEY, theme)
  }
  const last = (localStorage.getItem(KEY) ?? '') as keyof typeof THEMES
  show(last)
  return make('label', { className: 'theme' }, ['Theme', choice(THEMES, last, show)])
}
