import './page.css'
import { dispatchEmailCommand } from './commands.ts'
import { EmailEditor } from './emailEditor.ts'

const READY = 'editor-v1.1 ready'

const editor = new EmailEditor({
  'change-cursor-top': top => report(2007, { top }),
  'height-change': height => report(2009, { height }),
})
document.getElementById('root')!.append(editor.element)
if (window.vesk) window.vesk.handleNativeMessage = message => dispatchEmailCommand(message, editor)
console.log(READY)
report(2005, { content: READY })

function report(cmdId: number, params: object) {
  window.vesk?.sendMessage?.({ cmdId, params: { code: 0, ...params } })
}
