import './oldWebViews.ts'
import 'pdfjs-dist/legacy/build/pdf.worker.mjs'
