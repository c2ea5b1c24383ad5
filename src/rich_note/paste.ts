import { fixedPieceAround, preparePieces } from './initialise.ts'
import { readNote } from './readNote.ts'
import type { RichEditor } from './richEditor.ts'
import { handleTextLink } from './textLinks.ts'

/** What is more than words: pictures, videos, boxes, files and messages. */
const PIECES = ':is(.is-picture, .is-video, .no-editable, input):not(.no-editable *)'
/** Holds the place of a piece among pasted words. No text has this character. */
const PLACE = '\uFFFF'

/** The pieces in what was copied or cut last in a note, and its letters, by which a paste is known to be that. */
let copied = { pieces: [] as string[], letters: '' }

/** Remembers the pieces that are copied in a note. Only these are pasted: those of a clipboard can be anybody's. */
export function rememberPieces() {
  const selection = getSelection()!
  if (selection.isCollapsed) return
  const range = selection.getRangeAt(0)
  // Of a piece that is copied in part, only the words are wanted.
  const isInPiece = [range.startContainer, range.endContainer].some(fixedPieceAround)
  const pieces = isInPiece ? [] : parseInertly(readNote(range)).querySelectorAll(PIECES)
  copied = { pieces: Array.from(pieces, piece => piece.outerHTML), letters: lettersOf(String(selection)) }
}

/** The remembered pieces, if the clipboard still has what they were copied with. */
function ownPieces(html: string, text: string): string[] {
  // A picture alone has no letters, nor has one from a web page.
  const isOwn =
    lettersOf(text) === copied.letters && (copied.letters || parseInertly(html).querySelector(PIECES))
  return isOwn ? copied.pieces : []
}

/** Browsers put other spaces and line ends into the clipboard than into the selection. */
function lettersOf(text: string): string {
  return text.replace(/\s/g, '')
}

/** Puts clipboard content at the caret: the text and paragraphs of HTML, else plain text as it was typed. */
export function paste(data: DataTransfer, editor: RichEditor) {
  // The keys for pasting reach a note that is only read, too.
  if (!editor.editor.isContentEditable) return
  const html = data.getData('text/html')
  const text = data.getData('text/plain')
  const pieces = ownPieces(html, text)
  const pasted = parseInertly(html ? convertPasteHtml(html, pieces) : convertPasteText(text))
  // Linked before it joins the note, so that it can be undone as one step.
  handleTextLink(pasted)
  // A picture from elsewhere leaves nothing to insert, and nothing may take the place of what is selected.
  if (/\S/.test(pasted.innerHTML)) editor.appendHtmlByNoDecode(pasted.innerHTML)
  if (pieces.length) preparePieces()
  else handleTextLink()
  window.webkit?.messageHandlers?.jsMessage?.postMessage('paste')
}

/** Pasted HTML as paragraphs and line breaks without attributes, with the given pieces in place of its own. */
export function convertPasteHtml(html: string, pieces: readonly string[] = []): string {
  const source = parseInertly(html)
  if (pieces.length) for (const piece of source.querySelectorAll(PIECES)) piece.replaceWith(PLACE)
  for (const element of source.querySelectorAll('style, script, title, template')) element.remove()
  // Without their tags, neighbouring cells and lines would run together.
  for (const cell of source.querySelectorAll(':is(td, th) + :is(td, th)')) cell.before(' ')
  for (const code of source.querySelectorAll('pre')) code.innerHTML = code.innerHTML.replaceAll('\n', '<br>')
  for (const block of source.querySelectorAll('tr, h1, h2, h3, h4, h5, h6, blockquote, pre')) {
    const line = document.createElement('p')
    line.append(...block.childNodes)
    block.replaceWith(line)
  }
  const tagged = strip_tags(source.innerHTML, '<p><ul><li><ol><div><br>')
    .replace(/<(\/?\w+)[^>]*>/g, '<$1>')
    .replace(/<(\/?)(div|li)>/gi, '<$1p>')
    .replace(/<\/?[uo]l[\s/]*>/gi, '')
  // Taking pieces out of a text can put tags together that nobody checked: only what is wanted is read from it.
  const result = parseInertly(tagged)
  for (const element of result.querySelectorAll('*')) {
    for (const name of element.getAttributeNames()) element.removeAttribute(name)
    if (!/^(p|br)$/.test(element.localName)) element.replaceWith(...element.childNodes)
  }
  // Paragraphs in paragraphs, as which nested blocks arrive, are parsed with empty ones around them.
  for (const paragraph of result.querySelectorAll('p')) if (!paragraph.innerHTML.trim()) paragraph.remove()
  const rest = [...pieces]
  const filled = result.innerHTML.replaceAll(PLACE, () => rest.shift() ?? '')
  // Browsers leave a video at the end out of the clipboard.
  return filled + rest.join('')
}

const TAG = /<\/?[\s\S][^>]*>/g

/** A text without its tags, except for those of the allowed names. The text between tags stays. */
export function strip_tags(text: string, allowed: string): string {
  const names = allowed.match(/[a-z\d]+/gi)!
  console.log('allowed_array:', names)
  console.log(text.match(TAG))
  const anyName = names.join('|')
  const isAllowed = new RegExp(`^<(?:(?:${anyName})[> ]|/(?:${anyName})>)`, 'i')
  return text.replace(TAG, tag => (isAllowed.test(tag) ? tag : ''))
}

const LINE_END = '<div class="rich-line"><br></div>'

function convertPasteText(text: string): string {
  const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
  // HTML shows several spaces as one, and none at the ends of a line.
  const spaced = escaped.replaceAll('\t', '    ').replace(/ (?= )|^ | $/gm, '&nbsp;')
  return spaced.replace(/\r?\n/g, LINE_END)
}

function parseInertly(html: string): HTMLElement {
  return new DOMParser().parseFromString(html, 'text/html').body
}
