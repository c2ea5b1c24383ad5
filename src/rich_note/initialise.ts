import { isIPadFn, isPc } from './device.ts'
import { handleConvertFileIcon } from './fileIcon.ts'
import { handleImgBackgroundColor } from './loadedPictures.ts'
import { handleSetScale } from './mediaSize.ts'
import { inNote, noteRoot } from './noteRoot.ts'
import { showOnly } from './ownState.ts'
import { pieceData, pieceNumber } from './pieceData.ts'
import { handleConvertLanguageTranslations, REPLY_TYPES } from './replyLabels.ts'
import { handleTextLink } from './textLinks.ts'

export interface SystemInfo {
  /** A locale code such as "en-US". */
  language?: string
  isIPad?: boolean
  /** The app's time, in the unit of the pieces' expiry times. */
  systemNowTime?: number | string
}

const PHOTO = 2
const VIDEO = 3

let latestInfo: SystemInfo | undefined

/** Prepares a note that the app has just loaded. */
export function handleRichTextInit(systemInfo?: SystemInfo) {
  latestInfo = systemInfo
  markDevice(systemInfo?.isIPad)
  for (const line of inNote('p.name')) if (pieceData(line, 'deleted')) line.remove()
  preparePieces()
}

/** Gives the pieces of a note their labels, links, sizes and icons, also those that have joined it since it was loaded. */
export function preparePieces() {
  const { language, systemNowTime } = latestInfo ?? {}
  for (const reply of inNote('.is-text-reply')) labelReply(reply, language)
  for (const initials of inNote('.is-audio .head-img > em')) showInitials(initials)
  handleTextLink()
  handleContentedEdit()
  handleSetScale(systemNowTime)
  handleImgBackgroundColor(systemNowTime)
  handleConvertFileIcon()
}

/** Also the boxes of inserted pictures: Backspace would delete the picture alone, and leave its empty box. */
const UNMARKED_PIECE = ':is(.no-editable, div.is-picture):not([contenteditable])'

/** What can't be edited. WebKit drops contenteditable from what it inserts: page.css stands in for it. */
export const FIXED_PIECE = `[contenteditable=false], ${UNMARKED_PIECE}`

/** The outermost fixed piece that holds the node. */
export function fixedPieceAround(node: Node | null): HTMLElement | undefined {
  return inNote(FIXED_PIECE).find(piece => piece.contains(node))
}

/** Keeps fixed pieces from being edited, unless they say themselves whether they may be. */
export function handleContentedEdit(root: HTMLElement = noteRoot()) {
  for (const piece of root.querySelectorAll(UNMARKED_PIECE)) {
    showOnly(piece, ['contenteditable'], () => piece.setAttribute('contenteditable', 'false'))
  }
}

function markDevice(isIPad?: boolean) {
  if (isPc()) return
  noteRoot().classList.add('is-mobile')
  if (/pad/i.test(navigator.userAgent) || isIPadFn() || isIPad) noteRoot().classList.add('is-pad')
}

function labelReply(reply: HTMLElement, language?: string) {
  const info = reply.querySelector('.info')
  const type = info && pieceNumber(info, 'type')
  const known = REPLY_TYPES[type ?? 0]
  const label = known ? handleConvertLanguageTranslations(known.label, language) : ''
  for (const element of reply.querySelectorAll('.info > .reply-info')) {
    showOnly(element, ['class', 'innerHTML'], () => {
      if (known) element.classList.add(known.icon)
      element.textContent = label
    })
  }
  if (type !== PHOTO && type !== VIDEO) return
  for (const picture of reply.querySelectorAll<HTMLElement>('.reply-img')) {
    showOnly(picture, ['style'], () => {
      picture.style.display = 'block'
    })
  }
}

function showInitials(initials: HTMLElement) {
  if (!initials.textContent) return
  showOnly(initials, ['style', 'innerHTML'], () => {
    initials.textContent = initials.textContent.toUpperCase()
    initials.removeAttribute('style')
  })
}
