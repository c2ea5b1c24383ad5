/** How much larger than the text a bold line is that counts as a heading, in px. */
const HEADING_THRESHOLD = 2
/** Sizes this close to each other are one level, in px. */
const BUCKET_GAP = 1
const MIN_CODE_LINES = 2

const SIGNS = [
  /font-kerning\s*:\s*none/i,
  /font:\s*\d+\.\d+px/i,
  /margin:\s*[\d.]+px\s+[\d.]+px\s+[\d.]+px\s+[\d.]+px/i,
  /PS-?BoldMT|PSMT|\.SFUI|'Times New Roman'|Courier/i,
]
const APPLE_STYLE = /-webkit-text-stroke|font-kerning/i

/**
 * Gives text from Apple's notes and text apps its headings and code back: their HTML knows only paragraphs with fonts.
 */
export function convertAppleRichHtml(html: string, body: HTMLElement) {
  if (!detectAppleRichHtml(html, body)) return
  console.log('[MarkdownPaste] 识别为苹果富文本 HTML，开始语义化转换')
  const codeBlocks = convertAppleCodeParagraphs(body)
  const direct = [...body.children].filter(isParagraph)
  const paragraphs = (direct.length ? direct : [...body.querySelectorAll('p')]).map(element => ({
    element,
    size: fontSize(element),
    isBold: isAllBoldParagraph(element),
    isEmpty: isEmpty(element),
  }))
  const written = paragraphs.filter(({ isEmpty }) => !isEmpty)
  const base = baseSize(written)
  const headingSizes = written
    .filter(({ isBold, size }) => isBold && size >= base + HEADING_THRESHOLD)
    .map(({ size }) => size)
  const levels = headingLevels(headingSizes)
  let upgraded = 0
  for (const { element, size, isBold, isEmpty } of paragraphs) {
    const level = isBold && levels.get(size)
    if (isEmpty) element.remove()
    else if (level) {
      const heading = element.ownerDocument.createElement(`h${level}`)
      heading.textContent = element.textContent.trim()
      element.replaceWith(heading)
      upgraded++
    }
  }
  const removedEmpty = paragraphs.length - written.length
  console.log('[MarkdownPaste] 语义化转换完成', {
    base,
    buckets: levels.size,
    upgraded,
    removedEmpty,
    codeBlocks,
  })
}

export function detectAppleRichHtml(html: string, body: HTMLElement): boolean {
  const paragraphs = [...body.querySelectorAll('p')]
  if (!paragraphs.length || body.querySelector('h1, h2, h3, h4, h5, h6')) return false
  const isCertain = /Apple-interchange-newline/.test(html) || /-webkit-text-stroke/i.test(html)
  const score =
    SIGNS.filter(sign => sign.test(html)).length + Number(!body.querySelector('ul, ol, blockquote'))
  if (!isCertain && score < 3) return false
  const styled = paragraphs.filter(paragraph =>
    [paragraph, ...paragraph.querySelectorAll('[style]')].some(element =>
      APPLE_STYLE.test(element.getAttribute('style') ?? ''),
    ),
  )
  return styled.length > paragraphs.length * 0.6
}

/** Makes code blocks of paragraphs in a monospaced font. Answers how many. */
export function convertAppleCodeParagraphs(body: HTMLElement): number {
  let blocks = 0
  let run: HTMLElement[] = []
  const endRun = () => {
    const lines = run.map(line => line.textContent.replaceAll('\u00a0', ' ').trimEnd())
    if (lines.filter(Boolean).length >= MIN_CODE_LINES) {
      const block = body.ownerDocument.createElement('pre')
      const code = body.ownerDocument.createElement('code')
      code.textContent = lines.join('\n').replace(/^\n+|\n+$/g, '')
      block.append(code)
      run[0].before(block)
      for (const line of run) line.remove()
      blocks++
    }
    run = []
  }
  for (const element of [...body.children]) {
    if (isParagraph(element) && isCodeLine(element)) run.push(element)
    else endRun()
  }
  endRun()
  return blocks
}

/** Whether all text of a paragraph is bold. */
export function isAllBoldParagraph(paragraph: HTMLElement): boolean {
  const spans = [...paragraph.querySelectorAll('span')].filter(span => span.textContent.trim())
  return spans.length > 0 && spans.every(isBold)
}

function isBold(span: HTMLElement): boolean {
  const style = span.getAttribute('style') ?? ''
  const weight = /font-weight\s*:\s*([\w-]+)/i.exec(style)?.[1]
  if (weight) return /^bold/i.test(weight) || Number(weight) >= 600
  return /font:[^;]*\bbold\b|BoldMT|-Bold\b/i.test(style) || span.closest('b, strong') !== null
}

const isParagraph = (element: Element): element is HTMLElement => element.localName === 'p'

const isEmpty = (paragraph: HTMLElement) => !paragraph.textContent.trim() && !paragraph.querySelector('img')

/** An empty line belongs to the code around it. */
function isCodeLine(paragraph: HTMLElement): boolean {
  if (isEmpty(paragraph)) return true
  const styled = [paragraph, ...paragraph.querySelectorAll<HTMLElement>('[style]')]
  return styled.some(({ style }) => /Courier|Menlo|Monaco|Mono\b|monospace/i.test(style.fontFamily))
}

/** In px; 0 where the paragraph says none. */
function fontSize(paragraph: HTMLElement): number {
  const styled = [paragraph, ...paragraph.querySelectorAll<HTMLElement>('[style]')]
  return Math.max(...styled.map(({ style }) => Number.parseFloat(style.fontSize) || 0))
}

/** The size that most of the text has. */
function baseSize(paragraphs: readonly { element: HTMLElement; size: number; isBold: boolean }[]): number {
  const letters = new Map<number, number>()
  const text = paragraphs.filter(({ isBold }) => !isBold)
  for (const { element, size } of text.length ? text : paragraphs)
    letters.set(size, (letters.get(size) ?? 0) + element.textContent.length)
  const [[size] = [0]] = [...letters].sort(([, one], [, other]) => other - one)
  return text.length ? size : Math.min(...letters.keys())
}

/** The level of each size: 1 for the largest ones, then one more for each group of sizes. */
function headingLevels(sizes: readonly number[]): Map<number, number> {
  const levels = new Map<number, number>()
  let level = 0
  let last = Number.POSITIVE_INFINITY
  for (const size of [...new Set(sizes)].sort((one, other) => other - one)) {
    if (last - size > BUCKET_GAP) level++
    levels.set(size, Math.min(level, 6))
    last = size
  }
  return levels
}
