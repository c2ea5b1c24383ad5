import { toggleMemoAudio } from './audio.ts'
import { fileInfo, openEmailPreview, openFilePreview, openMemoMediaPreview } from './previews.ts'

/** What a tap on a piece of the memo does. The native app shows and plays them all. */
const PIECES: readonly [selector: string, tap: (piece: Element, root: ParentNode) => void][] = [
  ['.url-preview-email', openEmailPreview],
  ['.is-audio', (piece, root) => toggleMemoAudio(piece, fileInfo(piece), root)],
  ['.is-file', openFilePreview],
  ['.is-video, .is-picture', openMemoMediaPreview],
]

/** Hands taps on media pieces, files and mail cards to the native app, wherever in a memo they are. */
export function setupPieceTaps(box: HTMLElement): void {
  box.addEventListener('click', event => {
    const target = event.target as Element
    for (const [selector, tap] of PIECES) {
      const piece = target.closest(selector)
      if (!piece || !box.contains(piece)) continue
      event.preventDefault()
      // The keyboard would cover what the app shows.
      ;(document.activeElement as HTMLElement | null)?.blur()
      document.getSelection()?.removeAllRanges()
      tap(piece, piece.closest('.ql-editor') ?? box)
      return
    }
  })
}
