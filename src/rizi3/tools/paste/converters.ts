// Everything that pasted text and HTML need, in one chunk that loads with the first focus.
export { convertPastedHtml, isUnformattedHtml } from './html/convertPastedHtml.ts'
export { logClipboardDiagnostics } from './logClipboardDiagnostics.ts'
export { escapedText } from './markdown/escapedText.ts'
export { markdownToSlice } from './markdown/markdownToSlice.ts'
