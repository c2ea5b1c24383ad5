import type { Editor } from '@tiptap/core'

const LEAST = 50

interface ResizeOptions {
  editor: Editor
  image: HTMLImageElement
  /** What holds the picture and its handles. */
  frame: HTMLElement
  /** The width that is stored, in px. */
  getWidth(): number | null
  /** Grows to both sides there. */
  isCentred(): boolean
  commit(width: number): void
}

/** Puts a handle on the left and the right edge of a picture. It keeps its shape. */
export function addResizeHandles(options: ResizeOptions) {
  options.frame.dataset.resizeWrapper = ''
  for (const side of ['left', 'right'] as const) {
    const handle = document.createElement('div')
    handle.dataset.resizeHandle = side
    handle.addEventListener('pointerdown', event => resize(event, side, options))
    // The press would begin to drag the block.
    handle.addEventListener('mousedown', event => event.preventDefault())
    options.frame.append(handle)
  }
}

function resize(event: PointerEvent, side: 'left' | 'right', options: ResizeOptions) {
  const { editor, image, frame, getWidth, isCentred, commit } = options
  const handle = event.currentTarget as HTMLElement
  if (!event.isPrimary || event.button !== 0 || !editor.isEditable) return
  event.preventDefault()
  event.stopPropagation()
  const from = image.getBoundingClientRect()
  const most = frame.parentElement!.clientWidth
  const least = Math.max(LEAST, (LEAST * from.width) / (from.height || 1))
  const direction = (side === 'left' ? -1 : 1) * (isCentred() ? 2 : 1)
  const ends = new AbortController()
  let width = 0

  handle.setPointerCapture(event.pointerId)
  frame.dataset.resizeState = 'true'
  const listen = (name: string, listener: (event: PointerEvent) => void) =>
    handle.addEventListener(name, listener as EventListener, { signal: ends.signal })
  listen('pointermove', move => {
    const wanted = from.width + (move.clientX - event.clientX) * direction
    width = Math.round(Math.min(Math.max(wanted, least), most))
    image.style.width = `${width}px`
  })
  listen('pointerup', () => end(true))
  listen('pointercancel', () => end(false))
  listen('lostpointercapture', () => end(false))

  function end(isDone: boolean) {
    ends.abort()
    delete frame.dataset.resizeState
    if (isDone && width && width !== getWidth() && editor.isEditable) commit(width)
    else image.style.width = getWidth() ? `${getWidth()}px` : ''
  }
}
