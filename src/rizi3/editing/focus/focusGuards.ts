import { createEmitter } from '../../../common/createEmitter.ts'
import { getLiveEditor } from '../../shell/editorStore.ts'

let endGuard = () => {}

/** Call it before code focuses the memo or changes its selection: for so many ms no phone brings up its keyboard. */
export function beginFocusGuard(duration = 400) {
  endGuard()
  const dom = getLiveEditor()?.editor.view.dom
  if (!dom) return
  dom.inputMode = 'none'
  const timer = setTimeout(() => endGuard(), duration)
  endGuard = () => {
    clearTimeout(timer)
    dom.inputMode = ''
    endGuard = () => {}
  }
}

/**
 * Takes the focus from the memo, wherever in it the focus is: a caption or a formula has a field of its own. The editor keeps
 * its selection; the browser loses its own, or WebKit would write the next letters there.
 */
export function dismissEditorFocus(dom = getLiveEditor()?.editor.view.dom) {
  const { activeElement } = (dom?.getRootNode() ?? document) as Document | ShadowRoot
  if (!(activeElement instanceof HTMLElement) || !dom?.contains(activeElement)) return
  activeElement.blur()
  window.getSelection()?.removeAllRanges()
}

let isSuppressed = false
let timer: ReturnType<typeof setTimeout> | undefined
const ends = createEmitter()

/** For so many ms the host isn't told that the memo got or lost the focus: a touch on a card is no writing. */
export function suppressFocusEffects(duration: number) {
  isSuppressed = true
  endSuppressionIn(duration)
}

/** Ends the suppression after so many ms. */
export function resumeFocusEffects(delay: number) {
  if (isSuppressed) endSuppressionIn(delay)
}

export const areFocusEffectsSuppressed = () => isSuppressed

/** Calls back when a suppression has ended, until the returned function is called. */
export const onFocusEffectsResumed = ends.subscribe

function endSuppressionIn(delay: number) {
  clearTimeout(timer)
  timer = setTimeout(() => {
    isSuppressed = false
    ends.emit()
  }, delay)
}
