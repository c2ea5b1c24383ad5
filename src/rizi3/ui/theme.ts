import { createEmitter } from '../../common/createEmitter.ts'
import { Platform } from '../shell/platform.ts'
import themeStyles from './theme.css?inline'

const changes = createEmitter()
let isForPaper = false

/**
 * Whether the page is dark: the document root's class "dark" says so. Outside of a container, the browser or web view has a
 * say, too; a container may be light on a dark system.
 */
export function isDark(): boolean {
  if (isForPaper) return false
  const hasClass = document.documentElement.classList.contains('dark')
  return hasClass || (!Platform.isEmbedded() && darkSystem().matches)
}

/** Has `draw` take the light colors, for pictures that go onto white paper. */
export function drawForPaper<T>(draw: () => T): T {
  isForPaper = true
  try {
    return draw()
  } finally {
    isForPaper = false
  }
}

/** Calls the listener whenever the page turns dark or light, until the returned function is called. */
export const watchTheme = changes.subscribe

/** Gives an element, and all below it, shadow roots included, the theme's variables for the life of the page. */
export function applyTheme(element: HTMLElement): void {
  const style = document.createElement('style')
  style.dataset.group = 'theme'
  style.textContent = themeStyles
  document.head.append(style)

  const show = () => {
    const theme = isDark() ? 'dark' : 'light'
    if (element.dataset.richkitTheme === theme) return
    element.dataset.richkitTheme = theme
    changes.emit()
  }
  show()
  darkSystem().addEventListener('change', show)
  new MutationObserver(show).observe(document.documentElement, { attributeFilter: ['class'] })
}

function darkSystem(): MediaQueryList {
  return matchMedia('(prefers-color-scheme: dark)')
}
