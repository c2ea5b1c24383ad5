import type { Editor } from '@tiptap/core'
import { FLASH_DURATION, flashRange } from '../../editing/view/anchorFlash.ts'
import { scrollElementIntoView, scrollToPlace, USER_INPUT } from '../../editing/view/scrollToPlace.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { Platform } from '../../shell/platform.ts'
import { anchorTargetElement, findLinkTarget, isInSight } from './scrollToAnchorLink.ts'

/** When the target is checked without a reason, in ms. */
const LATE_CHECKS = [2000, 4000, 8000, 16_000]
const END = 20_000
/** Until then, the page may still be scrolling to the target. */
const ARMED = 900
const FIRST_CHECK_IN_APP = 250
const DEBOUNCE = 200
/** The app scrolls its web view only for larger moves, in px. */
const THRESHOLD = 2

/**
 * Keeps the target of a link in sight while pictures, cards and other people's edits still move it, until the user does
 * something or 20 seconds have passed. Returns what ends it.
 */
export function followAnchorTarget(editor: Editor, link: string): () => void {
  const isApp = Platform.isApp() && !getHostProps()?.isPC
  const wrapper = editor.view.dom.closest('.simple-editor-wrapper') ?? editor.view.dom
  let doc = editor.state.doc
  let target = findLinkTarget(editor, link)
  let isArmed = isApp
  let debounce: ReturnType<typeof setTimeout> | undefined
  let sent = target ? placeInApp(target.from) : { top: 0, height: 0 }

  function placeInApp(position: number) {
    return { top: editor.view.coordsAtPos(position).top, height: wrapper.scrollHeight }
  }

  function check(isForced = false) {
    if (editor.isDestroyed) return stop()
    if (editor.state.doc !== doc) {
      doc = editor.state.doc
      target = findLinkTarget(editor, link)
    }
    if (!target) return
    if (isApp) checkInApp(target.from, isForced)
    else if (scrollIntoBounds(editor, target.from)) flashRange(editor, target, FLASH_DURATION)
  }

  function checkInApp(position: number, isForced: boolean) {
    const place = placeInApp(position)
    const hasMoved = Math.abs(place.top - sent.top) >= THRESHOLD || place.height !== sent.height
    if (!isForced && !hasMoved) return
    sent = place
    scrollToPlace(editor.view, position, null, 'start')
  }

  function checkSoon() {
    clearTimeout(debounce)
    debounce = setTimeout(() => {
      if (isArmed) check()
    }, DEBOUNCE)
  }

  function stop() {
    for (const timer of timers) clearTimeout(timer)
    clearTimeout(debounce)
    observer.disconnect()
    editor.off('update', checkSoon)
    for (const event of USER_INPUT) document.removeEventListener(event, stop, true)
  }

  const observer = new ResizeObserver(checkSoon)
  observer.observe(editor.view.dom)
  observer.observe(wrapper)
  editor.on('update', checkSoon)
  for (const event of USER_INPUT) document.addEventListener(event, stop, { capture: true, passive: true })
  const arm = () => {
    isArmed = true
    check(isApp)
  }
  const timers = [
    setTimeout(arm, ARMED),
    ...LATE_CHECKS.map(delay => setTimeout(check, delay)),
    setTimeout(stop, END),
  ]
  if (isApp) timers.push(setTimeout(check, FIRST_CHECK_IN_APP, true))
  return stop
}

/** Answers whether the page had to scroll, and could. */
function scrollIntoBounds(editor: Editor, position: number): boolean {
  const before = editor.view.coordsAtPos(position)
  const element = anchorTargetElement(editor, position)
  if (!element || isInSight(editor, position)) return false
  scrollElementIntoView(element, { block: 'start' })
  return Math.abs(editor.view.coordsAtPos(position).top - before.top) >= 1
}
