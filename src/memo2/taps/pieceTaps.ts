import { openMemoLink } from '../links/openLink.ts'
import { toggleMemoAudio } from './audio.ts'
import { fileInfo, openEmailPreview, openFilePreview, openMemoMediaPreview } from './previews.ts'

/** What a tap on a piece of the memo does. The native app shows and plays them all. */
const PIECES: readonly [selector: string, tap: (piece: Element, root: ParentNode) => void][] = [
  ['.url-preview-email', openEmailPreview],
  ['.is-audio', (piece, root) => toggleMemoAudio(piece, fileInfo(piece), root)],
  ['.is-file', openFilePreview],
  ['.is-video, .is-picture', openMemoMediaPreview],
  ['a, area', link => openMemoLink(link.getAttribute('href') ?? '')],
]
const ANY_PIECE = PIECES.map(([selector]) => selector).join()

/** Hands taps on links, media pieces, files and mail cards to the native app, wherever in a memo they are. */
export function setupPieceTaps(box: HTMLElement): void {
  box.addEventListener('click', event => {
    // A card may hold a link: one tap opens one thing.
    const piece = (event.target as Element).closest(ANY_PIECE)
    if (!piece || !box.contains(piece)) return
    event.preventDefault()
    // The keyboard would cover what the app shows.
    ;(document.activeElement as HTMLElement | null)?.blur()
    document.getSelection()?.removeAllRanges()
    const [, tap] = PIECES.find(([selector]) => piece.matches(selector))!
    tap(piece, piece.closest('.ql-editor') ?? box)
  })
}
