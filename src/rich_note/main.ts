import './page.css'
import { composeOverLines } from '../common/composeOverLines.ts'
import { followCorrectedAddresses } from '../common/followCorrectedAddresses.ts'
import { pasteFromKeyboard } from '../common/pasteFromKeyboard.ts'
import { selectOneLine } from '../common/selectOneLine.ts'
import { takeDrops } from '../common/takeDrops.ts'
import { handlePlayEnd } from './audio.ts'
import { showPlaceholderWhenEmptied } from './emptiedNote.ts'
import { errorImg } from './failedPicture.ts'
import { handleConvertFileIcon } from './fileIcon.ts'
import { spareHalfSelected } from './halfSelected.ts'
import { handleContentedEdit, handleRichTextInit } from './initialise.ts'
import { keepLinksTappable } from './linkEditing.ts'
import { handleImgBackgroundColor } from './loadedPictures.ts'
import { handleImgHeight, handleSetScale, keepMediaFitted } from './mediaSize.ts'
import { callApp } from './nativeApp.ts'
import { inNote, listenInNote, noteRoot } from './noteRoot.ts'
import { showOnly } from './ownState.ts'
import { paste, rememberPieces } from './paste.ts'
import { deletePieceByPiece } from './pieceDeletion.ts'
import { RichEditor } from './richEditor.ts'
import { handleSearch } from './search.ts'
import { reportSelections, restoreSelection } from './selection.ts'
import { answerTaps, handleRichText } from './taps.ts'
import { handleTextLink } from './textLinks.ts'

const editor = new RichEditor(noteRoot())

/** What the native app calls by evaluating script, beside the methods of `RE`. */
const pageFunctions = {
  handleRichTextInit,
  handleSearch,
  handleTextLink: () => handleTextLink(),
  handleContentedEdit: () => handleContentedEdit(),
  handleSetScale,
  handleImgBackgroundColor,
  handleConvertFileIcon,
  errorImg,
  handlePlayEnd,
  handleImgHeight,
  handleSetDisabledClass: (flag: boolean) => noteRoot().classList.toggle('disabled-wrapper', Boolean(flag)),
  addRichPiece: () => noteRoot().classList.add('rich-piece'),
  selectAll: () => document.execCommand('selectAll'),
  restoreSelection,
  onSelectedText: () => callApp('onSelectedText', String(getSelection() ?? '')),
  onLoadMouseup: () => listenInNote('mouseup', () => pageFunctions.onSelectedText()),
  processHtmlToText: () => callApp('onProcessHtmlToText', editor.getText()),
  onClickClientY: (y: number) => callApp('onClickClientY', y),
  onPrintLog: (text: string) => callApp('onPrintLog', text),
  handleRichText,
  checkVideoError() {
    for (const video of inNote('.is-video')) callApp('onCheckVideoError', video.getAttribute('src'))
  },
  setVideoError(address: string) {
    for (const video of inNote('.is-video')) {
      if (video.getAttribute('src') !== address) continue
      showOnly(video, ['class'], () => video.classList.add('video-error'))
    }
  },
}

Object.assign(window, { RE: editor }, pageFunctions)

reportSelections()
keepMediaFitted()
keepLinksTappable()
followCorrectedAddresses()
answerTaps()
showPlaceholderWhenEmptied()
spareHalfSelected()
listenInNote('beforeinput', composeOverLines)
listenInNote('beforeinput', pasteFromKeyboard)
deletePieceByPiece()
takeDrops(noteRoot, data => paste(data, editor))
listenInNote('click', selectOneLine)
listenInNote('click', event => {
  // Some pieces close the keyboard.
  if (document.activeElement === noteRoot()) editor.takeTap(event)
  editor.enabledEditingItems(event)
})
listenInNote('change', ({ target }) => {
  // Browsers make a box anew from its HTML when they join its line to another.
  if (target instanceof HTMLInputElement) target.toggleAttribute('checked', target.checked)
})
listenInNote('copy', rememberPieces)
listenInNote('cut', rememberPieces)
listenInNote('paste', event => {
  event.preventDefault()
  event.stopPropagation()
  if (event.clipboardData) paste(event.clipboardData, editor)
})
listenInNote('keyup', event => {
  if (event.key === 'ArrowLeft' || event.key === 'ArrowRight') editor.enabledEditingItems(event)
  if (event.key === 'Backspace') clearEmptyLines()
})
listenInNote('input', event => {
  // Soft keyboards don't name their keys.
  if ((event as InputEvent).inputType === 'deleteContentBackward') clearEmptyLines()
  keepPlainWordsReadable()
})

/** A line that somebody has emptied is no longer a piece of a message. */
function clearEmptyLines() {
  for (const line of inNote('.is-text')) if (!line.textContent.trim()) line.removeAttribute('class')
}

/**
 * Chromium writes the colours of plain words into them when it joins them to a coloured line. On dark paper these are others
 * than on light paper.
 */
function keepPlainWordsReadable() {
  const { focusNode } = getSelection()!
  const joined = [...noteRoot().children].find(line => line.contains(focusNode))
  const { color, backgroundColor } = getComputedStyle(document.documentElement)
  for (const { style } of joined?.querySelectorAll('span') ?? []) {
    if (style.color === color) style.color = 'canvastext'
    if (style.backgroundColor === backgroundColor) style.backgroundColor = 'canvas'
  }
}
