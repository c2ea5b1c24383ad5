import { escapeHtml } from '../../../common/escapeHtml.ts'
import { collectDocumentStylesheets } from './collectStylesheets.ts'
import exportStyles from './export.css?inline'
import { acquireExportLock } from './exportLock.ts'
import { DEFAULTS, type MemoExportOptions, normalizePdfScale, paperFormatWidth } from './exportOptions.ts'
import { closeExportPage, openExportPage } from './exportPage.ts'
import { flattenMessageLinkCards } from './flattenMessageLinkCards.ts'

type HtmlExportResult = { ok: true; html: string; failedImageCount: number } | { ok: false; error: unknown }

/** What is no higher than this goes to the next page as a whole, in CSS pixels. */
const MOST_KEPT_TOGETHER = 400

/** What the printer leaves free on both sides, together. */
const PAPER_MARGINS = 96

/** Exports the memo as an HTML document that stands for itself. The host prints it. */
export async function exportEditorHtml(options: MemoExportOptions = {}): Promise<HtmlExportResult> {
  const release = await acquireExportLock()
  try {
    const scale = 100 / normalizePdfScale(options.pdfScale)
    const width = Math.round((paperFormatWidth(options.paperFormat) - PAPER_MARGINS) * scale)
    const gridHeight = Math.round(Math.min(800, 500 * scale))
    const layout = { width, paddingLeft: 0, paddingRight: 0, gridHeight }
    const { root, failedImageCount } = await openExportPage(options, layout)
    flattenMessageLinkCards(root)
    keepTogether(root)
    // Whatever parses the HTML leaves out a line break right behind the tag <pre>.
    for (const pre of root.querySelectorAll('pre')) pre.prepend(document.createElement('span'))
    const styles = `${await collectDocumentStylesheets()}\n${exportStyles}`
    const html = documentText(root.innerHTML, styles, width, options)
    return { ok: true, html, failedImageCount }
  } catch (error) {
    return { ok: false, error }
  } finally {
    closeExportPage()
    release()
  }
}

/** Leaves rows of tables and cards in one piece. */
function keepTogether(root: Element) {
  for (const part of root.querySelectorAll<HTMLElement>('tr, [class*="node-"]:not(.node-codeBlock)'))
    if (part.offsetHeight <= MOST_KEPT_TOGETHER) part.dataset.noPageBreak = 'true'
}

function documentText(content: string, styles: string, width: number, options: MemoExportOptions): string {
  const { title, backgroundColor } = { ...DEFAULTS, ...options }
  return `<!DOCTYPE html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title || 'Memo Export')}</title>
<style>
@layer reset, document;
${styles}
</style>
<style>
/* In the lowest layer: the memo's own margins stay. */
@layer reset {
* { margin: 0; padding: 0; box-sizing: border-box; }
}
body { display: flex; justify-content: center; align-items: flex-start; min-height: 100vh; margin: 0; padding: 0; background: ${backgroundColor}; }
.export-container { width: 100%; max-width: ${width}px; }
@media print {
* { print-color-adjust: exact; -webkit-print-color-adjust: exact; }
[data-export-footer], [data-no-page-break="true"], img, table { break-inside: avoid; }
.meeting-card, pre { -webkit-box-decoration-break: clone; box-decoration-break: clone; }
h1, h2, h3, h4, h5, h6 { break-after: avoid; }
p { orphans: 3; widows: 3; }
pre { break-inside: auto; }
}
</style>
</head>
<body>
<div class="export-container">${content}</div>
</body>
</html>`
}
