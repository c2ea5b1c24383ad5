import { useEffect, useState } from 'react'
import { getContainer } from '../../shell/container.ts'
import { Platform } from '../../shell/platform.ts'
import { findScrollContainer } from './findScrollContainer.ts'

/** How far outside of what is visible something counts as near. */
const MARGIN = '800px 0px'
/** Some web views never report: then everything counts as near, after so many ms. */
const LONGEST_SILENCE = 3000

const listeners = new Map<Element, (isNear: boolean) => void>()
let drawsEverything = false
let observer: IntersectionObserver | undefined
let observedRoot: Element | null = null

/** Tells whether an element is near what the user sees, and whenever that changes, until the returned function is called. */
export function watchNearViewport(element: Element, changed: (isNear: boolean) => void): () => void {
  const shared = sharedObserver()
  if (!shared) {
    changed(true)
    return () => {}
  }
  const timer = setTimeout(() => changed(true), LONGEST_SILENCE)
  listeners.set(element, isNear => {
    // An editor is built outside of the page.
    if (!isNear && !element.isConnected) return
    clearTimeout(timer)
    changed(isNear)
  })
  if (drawsEverything) changed(true)
  shared.observe(element)
  return () => {
    clearTimeout(timer)
    shared.unobserve(element)
    listeners.delete(element)
  }
}

/** Treats everything as near, for an export of the whole page, until the returned function is called. */
export function drawEverything(): () => void {
  drawsEverything = true
  for (const changed of [...listeners.values()]) changed(true)
  return () => {
    drawsEverything = false
    // The observer reports anew where each element is.
    for (const element of listeners.keys()) {
      observer?.unobserve(element)
      observer?.observe(element)
    }
  }
}

/** Whether an element is near what the user sees. */
export function useNearViewport(element: Element | null | undefined): boolean {
  const [isNear, setNear] = useState(() => typeof IntersectionObserver === 'undefined')
  useEffect(() => (element ? watchNearViewport(element, setNear) : undefined), [element])
  return isNear
}

function sharedObserver(): IntersectionObserver | undefined {
  if (typeof IntersectionObserver === 'undefined') return undefined
  const root = findScrollContainer({ requireOverflow: false })
  if (observer && root === observedRoot) return observer
  observedRoot = root
  try {
    observer = new IntersectionObserver(report, {
      root: root ?? framedPage(),
      rootMargin: MARGIN,
      // The memo scrolls inside the page, where the root's margin doesn't reach.
      scrollMargin: MARGIN,
    } as IntersectionObserverInit)
  } catch (error) {
    console.warn('[nearViewport] IntersectionObserver', error)
    observer = undefined
  }
  return observer
}

/**
 * The page, where it is in a frame: one with round corners would cut the margin off. A shadow root may be in another document.
 * WebKit cuts nothing off, but has no `scrollMargin` with a root of its own.
 */
function framedPage(): Document | null {
  return window.parent === window || getContainer()?.shadowRoot || Platform.isWebKit() ? null : document
}

function report(entries: IntersectionObserverEntry[]) {
  for (const { target, isIntersecting } of entries) listeners.get(target)?.(isIntersecting || drawsEverything)
}
