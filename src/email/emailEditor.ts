import { cleanHtml } from '../common/cleanHtml.ts'
import { composeOverLines } from '../common/composeOverLines.ts'
import { followCorrectedAddresses } from '../common/followCorrectedAddresses.ts'
import { offerLastLine, withdrawLastLine, withLineBehind, withoutLastLine } from '../common/lineBehind.ts'
import { pasteFromKeyboard } from '../common/pasteFromKeyboard.ts'
import { selectOneLine } from '../common/selectOneLine.ts'
import { takeDrops } from '../common/takeDrops.ts'
import { wearBodyLook } from './bodyLook.ts'
import { caretTopIn } from './caretTop.ts'
import { fitMailContentToWidth, unfitMailContent } from './fitting.ts'
import { GivenContent } from './givenContent.ts'
import { breakLongWords } from './longWords.ts'
import { keepProportions } from './pictureProportions.ts'
import { scopeQuoteStyles } from './quoteStyles.ts'
import { composeReplyHtml, editableTextHtml, type ReplyParts } from './reply.ts'

export type EditorMode = 'read' | 'edit'

export interface EditorEvents {
  'change-cursor-top'(top: number): void
  'height-change'(height: number): void
}

const HIGHLIGHT = 'font-weight: bold'
/** Pictures that finish within this time share one refit. */
const REFIT_DELAY = 16

/** Shows one mail body: fitted to the screen for reading, or as it is for editing. */
export class EmailEditor {
  readonly element = document.createElement('div')
  private readonly content = new GivenContent()
  private readonly events: EditorEvents
  private mode: EditorMode = 'read'
  /** Ends the waiting for the pictures of the mail that is shown. */
  private rendering: AbortController | undefined
  private refitTimer = 0
  private fittedWidth = 0
  private reportsCaret = true
  private reportedCaret: { node: Node | null; offset: number } | undefined

  constructor(events: EditorEvents) {
    this.events = events
    this.root.className = 'mail-content'
    this.element.append(this.root)
    this.changeEditorMode('read')
    this.element.addEventListener('click', scrollToAnchor)
    this.element.addEventListener('click', selectOneLine)
    // A folded part that somebody opens makes the mail higher.
    this.element.addEventListener('toggle', () => this.refitSoon(), true)
    // Browsers take the line away with what stood in it.
    for (const event of ['focus', 'input'])
      this.element.addEventListener(event, () => offerLastLine(this.root, 'table'), true)
    this.element.addEventListener('input', event => {
      // `insertHTML` has no type.
      if (['', 'insertFromDrop'].includes((event as InputEvent).inputType)) widenMovedLines(this.root)
    })
    this.element.addEventListener('beforeinput', composeOverLines)
    this.element.addEventListener('beforeinput', pasteFromKeyboard)
    this.element.addEventListener('paste', event => {
      event.preventDefault()
      if (event.clipboardData) this.insertForeign(event.clipboardData)
    })
    followCorrectedAddresses()
    takeDrops(
      () => this.root,
      data => this.insertForeign(data),
    )
    document.addEventListener('selectionchange', () => {
      const { focusNode: node = null, focusOffset: offset = 0 } = getSelection() ?? {}
      // Measuring a caret can set the selection anew, at the same place.
      const isSame = node === this.reportedCaret?.node && offset === this.reportedCaret?.offset
      this.reportedCaret = { node, offset }
      if (!isSame) this.reportCaret()
    })
    addEventListener('resize', () => {
      if (this.root.clientWidth !== this.fittedWidth) this.refitSoon()
    })
  }

  private get root() {
    return this.content.root
  }

  changeEditorMode(mode: EditorMode) {
    if (this.mode === 'edit') this.content.takeEdits()
    this.mode = mode
    this.element.className = `email-editor is-${mode}`
    this.root.contentEditable = String(mode === 'edit')
    if (mode === 'edit') return unfitMailContent(this.root)
    withdrawLastLine(this.root)
    this.refitSoon()
  }

  setEmailContent({ content, replyHeader }: ReplyParts) {
    return this.setHtmlContent(replyHeader ? composeReplyHtml({ content, replyHeader }) : (content ?? ''))
  }

  /** Shows a mail; it has its height when the promise is fulfilled. */
  async setHtmlContent(html: string) {
    if (this.rendering) {
      console.log('signal abort is: %c%s', HIGHLIGHT, this.rendering.signal.aborted)
      this.rendering.abort()
    }
    this.rendering = new AbortController()
    const { signal } = this.rendering
    const body = this.content.show(html)
    for (const quote of this.root.querySelectorAll('.quoted-mail')) scopeQuoteStyles(quote)
    // The look of a quoted mail isn't that of the reply around it.
    wearBodyLook(this.root, this.mode === 'read' ? body : document.createElement('body'))
    breakLongWords(this.root)
    this.refitAfterImageLoad(signal)
    // Another mail may follow at once: then this one has no height to tell.
    await undefined
    if (!signal.aborted) this.refitMailContent()
  }

  replyEmail({ replyContent, ...answered }: ReplyParts) {
    this.changeEditorMode('edit')
    const text = replyContent ? editableTextHtml(replyContent) : ''
    this.setHtmlContent(text + composeReplyHtml(answered))
  }

  insertRichTextInBegin(text: string) {
    this.root.insertAdjacentHTML('afterbegin', editableTextHtml(text))
  }

  /** The mail as it came, with what was edited since. Fitting shows nowhere in it. */
  getHtmlContent(): string {
    if (this.mode === 'edit') this.content.takeEdits()
    return this.content.given
  }

  getTextContent(): string {
    // biome-ignore lint/performance/useDomNodeTextContent: the lines of the mail are wanted, not those of its source
    return withoutLastLine(this.root.innerText, this.root)
  }

  getCursorPositionToTop(): number | undefined {
    const top = caretTopIn(this.root, this.element)
    if (top) console.log('top is: %c%s', HIGHLIGHT, top)
    return top
  }

  /** Starts or ends the reports of where the caret stands. */
  addChangeListener(open?: unknown) {
    this.reportsCaret = open !== false
  }

  setCursorToStart() {
    let place: Node = this.root
    while (place.firstChild && !(place.firstChild instanceof HTMLBRElement)) place = place.firstChild
    this.root.focus()
    getSelection()!.setPosition(place, 0)
  }

  clearEditor() {
    this.setHtmlContent('')
  }

  /** Pictures give a mail its final size as they come; one that never comes holds up nothing. */
  private refitAfterImageLoad(signal: AbortSignal) {
    for (const picture of this.root.querySelectorAll('img')) {
      if (picture.complete) continue
      picture.addEventListener('load', () => this.refitSoon(), { signal })
      picture.addEventListener('error', () => this.refitSoon(), { signal })
    }
  }

  private refitSoon() {
    this.refitTimer ||= window.setTimeout(() => this.refitMailContent(), REFIT_DELAY)
  }

  private refitMailContent() {
    clearTimeout(this.refitTimer)
    this.refitTimer = 0
    // There may be no mail yet; an empty one has a height, too.
    if (!this.rendering) return
    keepProportions(this.root)
    if (this.mode !== 'read') return
    this.fittedWidth = this.root.clientWidth
    this.events['height-change'](fitMailContentToWidth(this.root))
  }

  private insertForeign(data: DataTransfer) {
    const html = cleanHtml(data.getData('text/html'), 'mail')
    const text = data.getData('text/plain')
    // Content that the page can't take must not delete what is selected.
    if (html.trim()) document.execCommand('insertHTML', false, withLineBehind(html, this.root, 'table'))
    else if (text) {
      endTyping()
      document.execCommand('insertText', false, text)
      endTyping()
    }
    breakLongWords(this.root)
    keepProportions(this.root)
  }

  private reportCaret() {
    const top = this.reportsCaret && this.mode === 'edit' && this.getCursorPositionToTop()
    if (top) this.events['change-cursor-top'](top)
  }
}

/** Has undo take a pasted text back alone. Browsers count it as typed, and typing ends where the selection is set. */
function endTyping() {
  const selection = getSelection()
  if (selection?.focusNode) selection.extend(selection.focusNode, selection.focusOffset)
}

/** Browsers give lines that are moved their width on this screen, and fitting would make them tiny on a smaller one. */
function widenMovedLines(root: HTMLElement) {
  const { width } = getComputedStyle(root)
  for (const line of root.querySelectorAll('div')) if (line.style.width === width) line.style.width = '100%'
}

/** Links open outside the page; those to a place in the mail itself scroll there. */
function scrollToAnchor(event: MouseEvent) {
  const link = (event.target as Element).closest('a, area')
  const address = link?.getAttribute('href')?.trim()
  // An empty address names this very page.
  if (address !== '' && !address?.startsWith('#')) return
  event.preventDefault()
  const name = address.slice(1)
  if (!name) return
  const isTarget = (each: Element) => each.id === name || each.getAttribute('name') === name
  const place = [...link!.closest('.mail-content')!.querySelectorAll('[id], [name]')].find(isTarget)
  place?.scrollIntoView({ behavior: 'smooth' })
}
