import { styleRoot } from '../../../ui/styleRoot.ts'

let panels = 0
let lower = () => {}

/**
 * Brings the container's shadow root above the bars of the page around it, until every caller has called the returned
 * function: the panel of the next row opens before the last one has closed.
 */
export function liftContainer(): () => void {
  if (!panels++) lower = lift()
  return () => {
    if (!--panels) lower()
  }
}

/** A z-index inside of the shadow root counts only up to the next element that stacks its content by itself. */
function lift(): () => void {
  const root = styleRoot()
  const endings: (() => void)[] = []
  let element = root instanceof ShadowRoot ? root.host : null
  for (; element instanceof HTMLElement && element !== document.body; element = element.parentElement) {
    const { style } = element
    const computed = getComputedStyle(element)
    if (!stacksItsContent(computed)) continue
    const { zIndex, position } = style
    endings.push(() => void Object.assign(style, { zIndex, position }))
    if (computed.position === 'static') style.position = 'relative'
    style.zIndex = 'var(--ui-z-overlay, 4000)'
  }
  return () => {
    for (const end of endings) end()
  }
}

const stacksItsContent = (style: CSSStyleDeclaration) =>
  style.zIndex !== 'auto' ||
  style.transform !== 'none' ||
  style.filter !== 'none' ||
  style.isolation === 'isolate' ||
  Number(style.opacity) < 1 ||
  /paint|strict|content/.test(style.contain) ||
  style.willChange !== 'auto'
