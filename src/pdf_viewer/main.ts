import './page.css'
import { type PdfTexts, PdfViewer } from './viewer.ts'

declare global {
  interface Window {
    /** Shows a document. The native app calls it with the address and, if it likes, its own texts. */
    loadPdfFromUrl(url: string, i18n?: Partial<PdfTexts>): Promise<void>
  }
}

const container = document.getElementById('pdf-container')!
const viewer = new PdfViewer({
  loading: document.getElementById('loading')!,
  error: document.getElementById('error')!,
  container,
})

// Arrow and page keys scroll the document from the start.
container.tabIndex = 0
container.focus({ preventScroll: true })

window.loadPdfFromUrl = (url, i18n) => viewer.load(url, i18n ?? {})
