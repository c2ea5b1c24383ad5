import { translate } from '../../shell/i18n.ts'
import { styleRoot } from '../../ui/styleRoot.ts'
import themeStyles from '../../ui/theme.css?inline'
import { cleanExportClone } from './cleanExportClone.ts'
import { captureGridSnapshotsForExport, renderGridSnapshotsIntoExport } from './databaseImages.ts'
import { drawWholeMemo } from './drawWholeMemo.ts'
import exportStyles from './export.css?inline'
import { createExportFooter, qrCodeAddress, wordmarkAddress } from './exportFooter.ts'
import { DEFAULTS, type MemoExportOptions } from './exportOptions.ts'
import { inlineCanvasesForExport } from './inlineCanvases.ts'
import { materializeListMarkers } from './listMarkers.ts'
import { segmentWideTables } from './tableSegments.ts'
import { waitAllImagesLoadedShare } from './waitForImages.ts'

/** Stands in for pictures that didn't load: a transparent pixel. */
const PIXEL =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAAC0lEQVR42mNgAAIAAAUAAen63NgAAAAASUVORK5CYII='

interface PageLayout {
  /** Of the page with its margins, in CSS pixels. */
  width: number
  paddingLeft: number
  paddingRight: number
  /** How high a picture of a database may be. */
  gridHeight: number
}

interface ExportHost {
  host: HTMLElement
  root: HTMLElement
  content: HTMLElement
}

let kept: ExportHost | undefined

/** The place beside the page where exports are laid out. It lives where the page's styles reach. */
function ensureExportHost(): ExportHost {
  if (typeof document === 'undefined') throw new Error('exportRizi3EditorToImage 只能在浏览器环境调用')
  if (kept?.host.isConnected) return kept
  const page = styleRoot()
  const host = document.createElement('div')
  host.dataset.export = ''
  host.ariaHidden = 'true'
  host.style.cssText = 'display:none;position:fixed;left:-100000px;top:0;z-index:-1;pointer-events:none'
  const styles = document.createElement('style')
  // In a shadow root, the variables of the document's theme are inherited, but its rules don't apply.
  styles.textContent = page instanceof ShadowRoot ? themeStyles + exportStyles : exportStyles
  const root = document.createElement('div')
  root.dataset.exportRoot = ''
  const content = document.createElement('div')
  content.dataset.exportContent = 'root'
  // Paper is white.
  content.dataset.richkitTheme = 'light'
  root.append(content)
  host.append(styles, root)
  ;(page instanceof ShadowRoot ? page : page.body).append(host)
  kept = { host, root, content }
  return kept
}

/** Lays out the whole memo on a page of its own, beside what the person sees. Close it with `closeExportPage`. */
export async function openExportPage(options: MemoExportOptions, layout: PageLayout) {
  const { backgroundColor, paddingTop, paddingBottom, waitImageTimeoutMs, showFooter, footerMarginTop } = {
    ...DEFAULTS,
    ...options,
  }
  const source = options.sourceSnapshot ?? findMemo()
  if (!source) throw new Error('未找到导出节点：#root')
  const { host, root, content } = ensureExportHost()
  const availableWidth = layout.width - layout.paddingLeft - layout.paddingRight
  host.style.display = 'block'
  host.style.background = backgroundColor
  root.style.cssText = `display:flow-root;box-sizing:border-box;width:${layout.width}px;padding:${paddingTop}px ${layout.paddingRight}px ${paddingBottom}px ${layout.paddingLeft}px`
  root.style.background = backgroundColor
  content.replaceChildren()
  content.style.cssText = 'box-sizing:border-box;width:100%'
  content.style.background = backgroundColor
  if (options.title) content.append(createTitle(options))

  const release = await drawWholeMemo(source, waitImageTimeoutMs)
  try {
    const snapshots = options.gridSnapshots ?? (await captureGridSnapshotsForExport(source))
    const clone = source.cloneNode(true) as HTMLElement
    inlineCanvasesForExport(source, clone)
    cleanExportClone(clone)
    content.append(clone)
    await renderGridSnapshotsIntoExport(clone, snapshots, availableWidth, layout.gridHeight)
  } finally {
    release()
  }
  segmentWideTables(content, availableWidth)
  await document.fonts.ready
  fitFormulas(content)
  if (showFooter) {
    const footer = document.createElement('div')
    footer.innerHTML = createExportFooter(qrCodeAddress(), wordmarkAddress(), footerMarginTop)
    content.append(footer)
  }
  materializeListMarkers(content)
  await waitAllImagesLoadedShare({ root: host, timeoutMs: waitImageTimeoutMs, debug: options.debug })
  return { root, failedImageCount: replaceBrokenImages(host) }
}

export function closeExportPage(): void {
  if (!kept) return
  kept.host.style.display = 'none'
  kept.content.replaceChildren()
}

/** The text of the memo that the page shows. */
function findMemo(): HTMLElement | null {
  return styleRoot().querySelector<HTMLElement>('.memo-page .ProseMirror')
}

function createTitle({ title = '', ...options }: MemoExportOptions): HTMLElement {
  const { titleMarginTop, titleMarginBottom } = { ...DEFAULTS, ...options }
  const element = document.createElement('div')
  element.textContent = title
  element.style.cssText = `margin:${titleMarginTop}px 0 ${titleMarginBottom}px;color:#020617;font:500 30px/1.35 var(--ui-font);text-align:center;overflow-wrap:anywhere`
  return element
}

/** Formulas that are wider than the page get smaller letters: nobody can scroll them there. */
export function fitFormulas(content: Element): void {
  for (const formula of content.querySelectorAll<HTMLElement>('div.formula')) {
    const share = formula.clientWidth / formula.scrollWidth
    if (share < 1) formula.style.fontSize = `${Math.floor(share * 100)}%`
  }
}

/** Says in the place of each picture that failed to load that it is missing. Returns how many did. */
export function replaceBrokenImages(host: Element): number {
  const broken = [...host.querySelectorAll('img')].filter(image => image.complete && !image.naturalWidth)
  for (const image of broken) {
    image.src = PIXEL
    image.alt = '[图片加载失败]'
    const frame = image.closest<HTMLElement>('.image-block-frame')
    if (!frame) continue
    const notice = document.createElement('div')
    notice.dataset.exportMissing = ''
    notice.textContent = translate('memo.image.load.failed')
    image.style.display = 'none'
    frame.append(notice)
  }
  return broken.length
}
