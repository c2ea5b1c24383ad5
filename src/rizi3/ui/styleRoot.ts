import { getContainer } from '../shell/container.ts'
import { applyTheme } from './theme.ts'

const added = new Set<string>()
let isThemed = false

/** Where the editor lives: the container's shadow root, or the document. */
export function styleRoot(): Document | ShadowRoot {
  return getContainer()?.shadowRoot ?? document
}

/**
 * Puts a style sheet, imported as text (`./Button.css?inline`), where it reaches the editor. Modules call it as they
 * load; where there is no page, it does nothing.
 */
export function addStyles(css: string): void {
  if (typeof document === 'undefined') return
  const root = styleRoot()
  const isShielded = root instanceof ShadowRoot
  if (!isThemed) applyTheme(isShielded ? (root.host as HTMLElement) : document.documentElement)
  isThemed = true
  appendOnce(isShielded ? root : document.head, css)
}

/** Puts `@font-face` rules into the document: browsers ignore them in a shadow root. */
export function addFonts(css: string): void {
  if (typeof document !== 'undefined') appendOnce(document.head, css)
}

function appendOnce(place: ParentNode, css: string): void {
  if (added.has(css)) return
  added.add(css)
  const sheet = document.createElement('style')
  sheet.textContent = css
  place.append(sheet)
}
