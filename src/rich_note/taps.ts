import { toggleAudio } from './audio.ts'
import { callApp } from './nativeApp.ts'
import { inNote, listenInNote } from './noteRoot.ts'
import { ownValue } from './ownState.ts'
import { pieceData, pieceNumber } from './pieceData.ts'

const LINKS = 'a, area, .message-link, .message-file, .custom-link'
/** Pictures that the app inserted itself hold the goal inside them. */
const PREVIEWS =
  '.is-picture.preview-goal, .is-video.preview-goal, .is-picture > .preview-goal, .is-video > .preview-goal'
const KEYBOARD_CLOSERS = '.is-picture, .is-video, .is-file, .url-preview-email, .is-audio, .is-text-reply'

/** What a tap on a piece tells the app. A field without a value is left out of the JSON. */
export type RichNoteClickInfo = Record<string, unknown>

/** What each kind of piece tells; the innermost tapped one speaks. */
const PIECES: Record<string, (piece: HTMLElement) => RichNoteClickInfo> = {
  [PREVIEWS](tapped) {
    const previews = inNote(PREVIEWS)
    return {
      type: previewType(tapped),
      index: previews.indexOf(tapped),
      previewInfo: previews.map(previewEntry),
    }
  },
  '.is-file': file => ({
    type: pieceNumber(file, 'type'),
    url: addressOf(file),
    fileName: file.querySelector('.file-name')?.textContent.trim(),
    ...messageFields(file),
  }),
  '.url-preview-email': mail => ({
    type: pieceNumber(mail, 'type'),
    emailid: pieceData(mail, 'emailid'),
    emailtype: pieceData(mail, 'emailtype'),
  }),
  '.is-audio'(audio) {
    const button = audio.querySelector('.audio-btn')
    if (!button) return {}
    const flag = toggleAudio(button)
    const type = pieceNumber(button, 'type') ?? pieceData(button, 'type')
    return { type, url: addressOf(button), flag, ...messageFields(button) }
  },
}

/** Answers taps on links and pieces. A link never leads the page away: the app opens it. */
export function answerTaps() {
  listenInNote('click', event => {
    const target = event.target as Element
    if (target.closest(KEYBOARD_CLOSERS)) (document.activeElement as HTMLElement | null)?.blur()
    if (target.closest('a, area')) event.preventDefault()
    const link = target.closest(LINKS)
    const piece = target.closest<HTMLElement>(Object.keys(PIECES).join())
    // A piece keeps a tap from the link around it, but a link in a piece leaves it to both.
    if (link && (!piece || piece.contains(link))) {
      callApp('onOpenBrowser', link.getAttribute('href') ?? undefined)
    }
    if (piece) {
      const kind = Object.keys(PIECES).find(selector => piece.matches(selector))!
      handleRichText(PIECES[kind](piece))
    }
  })
}

export function handleRichText(info: RichNoteClickInfo) {
  console.log(info)
  callApp('onHandleRichText', JSON.stringify(info))
}

function previewType(piece: HTMLElement): number | null {
  return pieceNumber(piece, 'type') ?? (piece.closest('.is-picture') ? 2 : null)
}

function previewEntry(piece: HTMLElement): RichNoteClickInfo {
  const fields = Object.entries({ id: pieceData(piece, 'id'), ...messageFields(piece) })
  const orNull = Object.fromEntries(fields.map(([name, value]) => [name, value || null]))
  return { ...orNull, url: addressOf(piece), type: previewType(piece) }
}

function messageFields(piece: Element): RichNoteClickInfo {
  return {
    localId: pieceData(piece, 'localid'),
    msgId: pieceData(piece, 'msgid'),
    receiverId: pieceData(piece, 'receiverid'),
    senderId: pieceData(piece, 'senderid'),
    taskType: pieceData(piece, 'tasktype'),
    expireTime: pieceData(piece, 'expiretime'),
  }
}

/** A failed picture has no address until it's tried again: what counts then is its own. */
function addressOf(piece: Element): string | undefined {
  return piece.getAttribute('src') ?? ownValue(piece, 'src') ?? undefined
}
