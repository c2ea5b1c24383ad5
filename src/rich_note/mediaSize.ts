import { inNote } from './noteRoot.ts'
import { showOnly } from './ownState.ts'
import { pieceData } from './pieceData.ts'
import { expiredPlaceholder, FAILED_PICTURE } from './placeholders.ts'

const PICTURES = '.is-picture'
const VIDEOS = '.is-video'
/** The room that a picture leaves free in its column. */
const COLUMN_GAP = 6

/** Fits pictures and videos to the column, and shows placeholders for those that have expired by the app's time. */
export function handleSetScale(systemNowTime?: unknown) {
  const pieces = [...inNote(`${PICTURES}:not(.is-new-picture)`), ...inNote(VIDEOS)]
  // All widths are read before any size is set: the page is laid out once.
  const columns = pieces.map(piece => contentWidth(piece.parentElement!) - COLUMN_GAP)
  pieces.forEach((piece, index) => {
    const column = columns[index]
    if (column + COLUMN_GAP <= 0) return
    const isExpired = checkFileExpireTime(pieceData(piece, 'expiretime'), systemNowTime)
    showOnly(piece, ['class', 'style', 'src', 'data-width', 'data-height'], () => {
      if (isExpired) showExpired(piece, column)
      else fillColumn(piece, column)
    })
  })
}

/** Runs the fitting for every picture and video that joins the note, and when the window changes its size. */
export function keepMediaFitted() {
  addEventListener('resize', () => handleSetScale())
  new MutationObserver(changes => {
    const added = changes.flatMap(change => [...change.addedNodes])
    const isMedia = (node: Node) => {
      const element = node instanceof Element ? node : node.parentElement
      return element?.closest(`${PICTURES}, ${VIDEOS}`) || element?.querySelector(`${PICTURES}, ${VIDEOS}`)
    }
    if (added.some(isMedia)) handleSetScale()
  }).observe(document.body, { childList: true, subtree: true })
}

export function checkFileExpireTime(expireTime: unknown, systemNowTime: unknown): boolean {
  return Boolean(expireTime && systemNowTime) && Number(expireTime) - Number(systemNowTime) <= 0
}

/** The size that fills a column and keeps the proportions. */
export function scale(maxW: number, orgW: number, orgH: number): { width: number; height: number } {
  return { width: maxW, height: (maxW * orgH) / orgW }
}

/** Videos that open a preview get half the window's width as their height. */
export function handleImgHeight() {
  for (const video of inNote(`${VIDEOS}.preview-goal`)) {
    showOnly(video, ['style'], () => {
      video.style.height = `${(innerWidth - 32) / 2}px`
    })
  }
}

function fillColumn(piece: HTMLElement, column: number) {
  const width = Number(pieceData(piece, 'width'))
  const height = Number(pieceData(piece, 'height'))
  const address = piece.getAttribute('src')
  if (address && width && height) {
    const size = scale(column, width, height)
    if (address !== FAILED_PICTURE) setSize(piece, size.width, size.height)
  } else if (piece.matches(PICTURES)) {
    setSize(piece, column)
  } else {
    setSize(piece, column, column / 2)
    // A video that expired earlier has lost its size, and goes on showing that.
    if (!piece.style.backgroundImage.includes(expiredPlaceholder('video')))
      piece.style.backgroundSize = 'cover'
  }
}

function showExpired(piece: HTMLElement, column: number) {
  piece.removeAttribute('data-width')
  piece.removeAttribute('data-height')
  setSize(piece, column, column / 2)
  piece.style.objectFit = 'none'
  if (piece.matches(PICTURES)) {
    piece.style.backgroundImage = 'none'
    piece.setAttribute('src', expiredPlaceholder('picture'))
  } else {
    piece.classList.add('error')
    piece.style.background = `#f0f0f0 url("${expiredPlaceholder('video')}") no-repeat center`
  }
}

function setSize(piece: HTMLElement, width: number, height?: number) {
  piece.style.width = `${Math.trunc(width)}px`
  if (height !== undefined) piece.style.height = `${Math.trunc(height)}px`
}

function contentWidth(element: HTMLElement): number {
  const { paddingLeft, paddingRight } = getComputedStyle(element)
  return element.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
}
