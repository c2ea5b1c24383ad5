import { commandPanel, type PanelButton } from './commandPanel.ts'
import { divideRoom } from './divideRoom.ts'
import { openNativeFrame } from './nativeFrame.ts'
import { trafficLog } from './trafficLog.ts'

const DOCUMENTS = {
  'A report, 8 MB': '/files/pdf/report.pdf',
  'Its page records scattered': '/files/pdf/scattered.pdf',
  'Pages of many sizes': '/files/pdf/sizes.pdf',
  'One page': '/files/pdf/letter.pdf',
  'A missing file': '/files/missing/a.pdf',
  'A server that never answers': '/files/hanging/a.pdf',
}

/** The PDF viewer page, opened and called as the native app does. */
export function openPdfRoom(room: HTMLElement): () => void {
  const log = trafficLog()
  const load = (url: string, i18n?: object) => {
    log.add('to page', { cmdId: 'loadPdfFromUrl', params: { url, ...(i18n && { i18n }) } })
    const page = view.frame.contentWindow as Window & { loadPdfFromUrl?(url: string, i18n?: object): void }
    page.loadPdfFromUrl?.(new URL(url, location.href).href, i18n)
  }
  const documents = Object.entries(DOCUMENTS).map(
    ([label, url]): PanelButton => ({ label, run: () => load(url) }),
  )
  const texts: PanelButton = {
    label: 'A missing file, in Japanese',
    run: () => load('/files/missing/a.pdf', { loading: '読み込み中…', failed: '読み込めませんでした' }),
  }
  const panel = commandPanel({ Documents: [...documents, texts] }, (_cmdId, params) =>
    load(String(params?.url ?? DOCUMENTS['One page']), params?.i18n as object | undefined),
  )
  const view = openNativeFrame(divideRoom(room, [panel, log.element]), {
    page: 'pdf_viewer.html',
    device: 'iPhone',
    answers: {},
  })
  view.frame.onload = () => load(DOCUMENTS['A report, 8 MB'])
  return view.close
}
