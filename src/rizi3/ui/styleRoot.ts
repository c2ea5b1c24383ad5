import { getContainer } from '../shell/container.ts'
import { applyTheme } from './theme.ts'

const added = new Set<string>()
let isThemed = false

/** Where the editor lives: the container's shadow root, or the document. */
export function styleRoot(): Document | ShadowRoot {
  return getContainer()?.shadowRoot ?? document
}

/** The order of the style sheets in the page, whenever they load: of two equal selectors, the later group wins. */
const GROUPS = ['theme', 'document', 'blocks', 'controls'] as const

type StyleGroup = (typeof GROUPS)[number]

/**
 * Adds a style sheet, imported as text (`./Button.css?inline`), where it reaches the editor. Modules call it as they
 * load; where there is no DOM, it does nothing.
 */
export function addStyles(css: string, group: StyleGroup = 'controls'): void {
  if (typeof document === 'undefined') return
  const root = styleRoot()
  const isShadowRoot = root instanceof ShadowRoot
  if (!isThemed) applyTheme(isShadowRoot ? (root.host as HTMLElement) : document.documentElement)
  isThemed = true
  // In a cascade layer, the rules for a memo's text lose to every rule of a block or control inside of it, whatever
  // their selectors are: `.ProseMirror a` doesn't change a button that is a link.
  const sheet = group === 'document' ? `@layer document {\n${css}}` : css
  appendOnce(isShadowRoot ? root : document.head, sheet, group)
}

/** Puts `@font-face` rules into the document: browsers ignore them in a shadow root. */
export function addFonts(css: string): void {
  if (typeof document !== 'undefined') appendOnce(document.head, css)
}

function appendOnce(parent: ParentNode, css: string, group: StyleGroup = 'theme'): void {
  if (added.has(css)) return
  added.add(css)
  const sheet = document.createElement('style')
  sheet.dataset.group = group
  sheet.textContent = css
  const laterGroups = GROUPS.slice(GROUPS.indexOf(group) + 1).map(later => `style[data-group="${later}"]`)
  const next = laterGroups.length ? parent.querySelector(laterGroups.join()) : null
  if (next) next.before(sheet)
  else parent.append(sheet)
}
