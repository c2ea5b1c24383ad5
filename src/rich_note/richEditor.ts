import { cleanBody } from '../common/cleanHtml.ts'
import { escapeHtml } from '../common/escapeHtml.ts'
import { offerLastLine, withLineBehind, withoutLastLine } from '../common/lineBehind.ts'
import { renewRoot } from '../common/renewRoot.ts'
import { type EditingState, reportEditingState } from './editingState.ts'
import { extensionOf } from './fileIcon.ts'
import { FIXED_PIECE, fixedPieceAround, handleContentedEdit } from './initialise.ts'
import { listenInNote } from './noteRoot.ts'
import { forgetForeign } from './ownState.ts'
import { readNote } from './readNote.ts'

/**
 * The page's global object `RE`, through which the native app fills, reads and changes the note. HTML enters it
 * cleaned, whatever way it takes.
 */
export class RichEditor {
  editor: HTMLElement
  /** The element of the last editing-state report. */
  currentObj: Element | null = null
  private given = ''
  /** How the note read right after it was given. */
  private readAs = ''

  constructor(editor: HTMLElement) {
    this.editor = editor
    // Browsers take the line away with what stood in it.
    for (const event of ['focus', 'input'] as const)
      listenInNote(event, () => offerLastLine(this.editor, FIXED_PIECE))
    listenInNote('beforeinput', ({ inputType }) => {
      this.editor.classList.toggle('undoing', inputType === 'historyUndo')
    })
    listenInNote('input', ({ inputType }) => {
      this.editor.classList.remove('undoing')
      // Browsers put the caret into the piece that redo brings back.
      if (inputType === 'historyRedo') this.leaveFixedPiece()
    })
    // Where a note begins with a fixed piece, "Select all" selects nothing in Chromium, which then loses what is written.
    document.addEventListener('selectionchange', () => {
      const selection = getSelection()!
      if (selection.type === 'Range' && selection.isCollapsed) selection.collapseToEnd()
    })
  }

  /** Shows a note in place of the present one. Apps give `null` for one that is new. */
  setHtml(html: string | null) {
    const isBeingEdited = document.activeElement === this.editor
    this.given = html ?? ''
    renewRoot(this.editor, fresh => {
      this.editor = fresh
      fresh.innerHTML = cleanNote(this.given)
    })
    this.readAs = this.readEditor()
    if (isBeingEdited) this.placeCaretAtEnd()
  }

  /** The note as it was given, with what was edited since; nothing in it is there only for display. */
  getHtml(): string {
    const html = this.readEditor()
    return html === this.readAs ? this.given : html
  }

  private readEditor(): string {
    return withoutLastLine(readNote(this.editor), this.editor)
  }

  getText(): string {
    // biome-ignore lint/performance/useDomNodeTextContent: the lines of the note are wanted, not those of its source
    return withoutLastLine(this.editor.innerText, this.editor)
  }

  /** The text that an empty note shows until somebody writes in it. */
  setPlaceholder(text: string | null) {
    this.editor.setAttribute('placeholder', text ?? '')
  }

  /** Lets the note be edited, or only be read. */
  setInputEnabled(enabled: boolean) {
    this.editor.contentEditable = String(Boolean(enabled))
  }

  /** Opens the keyboard, with the caret where it was, else at the end. */
  focus() {
    this.placeCaretForLetters()
    this.editor.focus()
  }

  blurFocus() {
    this.editor.blur()
  }

  insertHTML(html: string) {
    this.placeCaret()
    this.makeRoomBetweenPieces()
    const clean = cleanNote(html)
    const isInserted = document.execCommand(
      'insertHTML',
      false,
      withLineBehind(clean, this.editor, FIXED_PIECE),
    )
    if (!isInserted) insertWhereNobodyEdits(clean)
    this.leaveFixedPiece()
  }

  /** Inserts HTML that the app hands over in the form of a part of an address. */
  appendHtml(html: string | null) {
    this.insertHTML(decoded(html ?? ''))
  }

  appendHtmlByNoDecode(html: string) {
    this.insertHTML(html)
  }

  insertImage(url: string, id: string, fileName: string, msgType: string | number) {
    const attributes = {
      class: 'preview-goal',
      src: url,
      'data-id': id,
      'data-name': fileName,
      'data-fileType': extensionOf(fileName ?? ''),
      'data-type': msgType,
      style: 'height: 180.5px;',
    }
    const written = Object.entries(attributes).map(
      ([name, value]) => `${name}="${escapeHtml(String(value ?? ''))}"`,
    )
    this.insertHTML(`&nbsp;<div class="is-picture"><img ${written.join(' ')}></div>&nbsp;`)
  }

  setCursorsParentLast() {
    const selection = getSelection()
    const node = selection?.focusNode
    if (!node) return
    const { length } = node instanceof Text ? node : node.childNodes
    // Behind the break of an empty line, input methods write their first letter twice.
    selection.setPosition(node, node.lastChild instanceof HTMLBRElement ? length - 1 : length)
  }

  reFresh() {
    document.execCommand('Refresh')
  }

  enabledEditingItems(event: MouseEvent | KeyboardEvent): EditingState {
    const state = reportEditingState(event)
    this.currentObj = state.element
    return state
  }

  /**
   * At a fixed piece, browsers place the caret before or in that piece, in another line, at the start of the note, or nowhere,
   * and a double tap beside it selects its words. The caret goes behind the piece.
   */
  takeTap({ target, clientY }: MouseEvent) {
    const selection = getSelection()!
    const selected = String(selection).trim() && selection.anchorNode!.parentElement!
    if (selected && selected.isContentEditable === (target as HTMLElement).isContentEditable) return
    // The margin above a piece belongs to it.
    const piece = target === this.editor && (pieceAtHeight(clientY) ?? pieceAtHeight(clientY + 8))
    if (piece) placeCaretBehind(piece)
    this.placeCaretForLetters()
  }

  /** Browsers take no letters between two fixed pieces: the caret goes behind all that follow at once. */
  private placeCaretForLetters() {
    this.placeCaret()
    for (let next = this.pieceAtCaret(); next; next = this.pieceAtCaret()) placeCaretBehind(next)
  }

  /** The app's own controls may have taken the caret out of the note. */
  private placeCaret() {
    const selection = getSelection()!
    if (selection.rangeCount && this.editor.contains(selection.focusNode)) this.leaveFixedPiece()
    else this.placeCaretAtEnd()
  }

  private placeCaretAtEnd() {
    offerLastLine(this.editor, FIXED_PIECE)
    const selection = getSelection()!
    selection.selectAllChildren(this.editor)
    // Into an empty line, not behind its break.
    if (this.editor.isContentEditable) selection.modify('move', 'forward', 'documentboundary')
    else selection.collapseToEnd()
  }

  /** Browsers insert nothing between two fixed pieces. */
  private makeRoomBetweenPieces() {
    if (this.editor.isContentEditable) this.pieceAtCaret()?.before(document.createElement('br'))
  }

  private pieceAtCaret(): Element | undefined {
    const { focusNode, focusOffset } = getSelection()!
    let next = focusNode?.childNodes[focusOffset]
    while (next instanceof Text && !next.data.trim()) next = next.nextSibling ?? undefined
    return next instanceof Element && next.matches(FIXED_PIECE) ? next : undefined
  }

  /** A caret in a fixed piece takes no letters, and would let the next insertion into that piece. */
  private leaveFixedPiece() {
    const piece = fixedPieceAround(getSelection()!.focusNode)
    if (piece) placeCaretBehind(piece)
  }
}

function pieceAtHeight(y: number) {
  return fixedPieceAround(document.elementFromPoint(innerWidth / 2, y))
}

function placeCaretBehind(piece: Element) {
  const after = document.createRange()
  after.setStartAfter(piece)
  getSelection()!.setPosition(after.startContainer, after.startOffset)
}

function cleanNote(html: string): string {
  const body = cleanBody(html, 'note')
  forgetForeign(body)
  // The browser would melt the first and last line of an editable piece into the text that it's inserted in.
  handleContentedEdit(body)
  return body.innerHTML
}

function insertWhereNobodyEdits(html: string) {
  const range = getSelection()!.getRangeAt(0)
  range.deleteContents()
  range.insertNode(range.createContextualFragment(html))
  range.collapse(false)
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    // A percent sign that stands for itself.
    return text
  }
}
