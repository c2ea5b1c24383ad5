import type { RichEditor } from '../../src/rich_note/richEditor.ts'
import { notes } from '../content/notes.ts'
import { commandPanel, type PanelButton } from './commandPanel.ts'
import { divideRoom } from './divideRoom.ts'
import { openNativeFrame } from './nativeFrame.ts'
import { trafficLog } from './trafficLog.ts'

type NotePage = Window & { RE: RichEditor } & Record<string, (...values: unknown[]) => unknown>

const SYSTEM = { language: 'en-US', systemNowTime: 2000 }

/** The rich note page: the app calls its functions, and it calls back. */
export function openNoteRoom(room: HTMLElement): () => void {
  const log = trafficLog()
  const page = () => view.frame.contentWindow as unknown as NotePage
  const call = (name: string, ...values: unknown[]) => {
    log.add('to page', { cmdId: name, params: { values } })
    const [owner, method] = name.startsWith('RE.') ? [page().RE, name.slice(3)] : [page(), name]
    const result = (owner as unknown as NotePage)[method](...values)
    if (typeof result === 'string') log.add('to app', { cmdId: name, type: 1, res: { result } })
  }
  const button = (label: string, name: string, ...values: unknown[]): PanelButton => ({
    label,
    run: () => call(name, ...values),
  })
  const show = (html: string, language = SYSTEM.language) => {
    call('RE.setHtml', html)
    call('handleRichTextInit', { ...SYSTEM, language })
  }
  const panel = commandPanel(
    {
      Notes: Object.entries(notes).map(([label, html]) => ({ label, run: () => show(html) })),
      'Labels in other languages': ['zh-CN', 'ja-JP', 'de-DE'].map(language => ({
        label: language,
        run: () => show(notes['Every kind of reply'], language),
      })),
      Search: [
        button('Search "the boat"', 'handleSearch', 'the boat', ''),
        button('Search "a.b"', 'handleSearch', 'a.b', ''),
        button('End the search', 'handleSearch', '', 'cancel'),
      ],
      Write: [
        button('Focus', 'RE.focus'),
        button('Insert a picture', 'RE.insertImage', '/files/picture/600x400/New.svg', 'n1', 'New.SVG', 2),
        button('Only read', 'RE.setInputEnabled', false),
        button('Edit', 'RE.setInputEnabled', true),
        button('Placeholder', 'RE.setPlaceholder', 'Write something'),
        button('Restore the selection', 'restoreSelection'),
        button('Select all', 'selectAll'),
      ],
      Ask: [
        button('HTML', 'RE.getHtml'),
        button('Text', 'processHtmlToText'),
        button('Videos', 'checkVideoError'),
        button('A broken video', 'setVideoError', '/files/missing/a.mp4'),
        button('End of playback', 'handlePlayEnd'),
      ],
    },
    (name, params) => call(String(name), ...Object.values(params ?? {})),
  )
  const view = openNativeFrame(divideRoom(room, [panel, log.element]), {
    page: 'rich_note.html',
    device: 'iPhone',
    answers: {},
    onTraffic: log.add,
  })
  view.frame.onload = () => {
    const receive = (name: string) => (value: unknown) =>
      log.add('to app', { cmdId: name, params: { value } })
    const callbacks = new Proxy({}, { get: (_target, name) => receive(String(name)) })
    Object.assign(page(), { Orvik: callbacks })
    // The app reads the editing state from the address, and stops the page from going there.
    page().navigation?.addEventListener('navigate', event => {
      const { url } = event.destination
      if (!url.startsWith('re-state:')) return
      event.preventDefault()
      log.add('to app', { cmdId: decodeURI(url) })
    })
    show(Object.values(notes)[0])
  }
  return view.close
}
