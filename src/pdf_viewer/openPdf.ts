import './oldWebViews.ts'
import { getDocument, type PDFDocumentProxy, PDFWorker } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { PdfData } from './pdfData.ts'
import WorkerThread from './pdfWorker.ts?worker&inline'

const RANGE_CHUNK_SIZE = 262_144

export interface OpeningPdf {
  opened: Promise<PDFDocumentProxy>
  /** Ends the document with its worker and requests, also while it is still opening. */
  close(): Promise<void>
}

/** Opens a document by its address. Only the ranges that its pages ask for are read. */
export function openPdf(url: string): OpeningPdf {
  // Started by hand: a page from a file address gets no module worker, which PDF.js would start.
  const thread = new WorkerThread()
  const worker = new PDFWorker({ port: thread as unknown as null })
  const task = getDocument({
    url,
    worker,
    rangeChunkSize: RANGE_CHUNK_SIZE,
    disableStream: true,
    disableAutoFetch: true,
    disableWorkerRendering: true,
    BinaryDataFactory: PdfData,
  })
  return {
    opened: task.promise,
    async close() {
      await task.destroy().catch(reason => console.warn('Closing a PDF failed:', reason))
      // PDF.js leaves a worker alive that it was handed.
      worker.destroy()
      thread.terminate()
    },
  }
}
