import { getLiveEditor } from '../../shell/editorStore.ts'

let release = () => {}

/** Keeps the phone's keyboard away for so many ms, whatever the editor does to its focus and selection. */
export function suppressKeyboard(duration = 400) {
  release()
  const dom = getLiveEditor()?.editor.view.dom
  if (!dom) return
  dom.inputMode = 'none'
  const timer = setTimeout(() => release(), duration)
  release = () => {
    clearTimeout(timer)
    dom.inputMode = ''
    release = () => {}
  }
}
