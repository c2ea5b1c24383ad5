/*
 * Lays a frame with four corner handles over one picture and turns the drag of a handle into a new
 * width. The picture field says where the frame is, and the drag field holds the start of a drag;
 * while that is set, the frame can't be hidden. Moving changes only the style of the image, and
 * the end of the drag writes the measured size into the memo. That replaces the image element, so
 * the frame then goes to the new one.
 */
import Delta from 'quill-delta'
import { MemoPicture } from '../blots/mediaBlots.ts'
import type { MemoEditor } from '../editor/memoEditor.ts'
import type { MediaValue } from './nativeFiles.ts'

const LONG_PRESS = 500
/**
 * Gives the mouse time to cross from the picture to the frame.
 */
const HIDE_DELAY = 100
const RESIZE_DELAY = 200
const MIN_WIDTH = 50
const DIRECTIONS = ['nw', 'ne', 'sw', 'se'] as const
type Direction = (typeof DIRECTIONS)[number]

/** Lets a picture be resized at its corners: after a long press, or with the mouse over it. */
export class ImageResizeMobile {
  /**
   * Unset as long as the frame is hidden.
   */
  private picture?: HTMLImageElement
  private readonly frame = document.createElement('div')
  private drag?: { direction: Direction; startX: number; startWidth: number }
  /** Whether the last touch is about the frame. */
  private ownsClick = false
  private pressTimer?: ReturnType<typeof setTimeout>
  private hideTimer?: ReturnType<typeof setTimeout>
  private resizeTimer?: ReturnType<typeof setTimeout>

  constructor(private readonly editor: MemoEditor) {
    this.frame.className = 'vorra-image-resize-box-mobile'
    for (const direction of DIRECTIONS) {
      const handle = document.createElement('div')
      handle.className = `vorra-resize-handle-mobile vorra-resize-handle-${direction}`
      handle.dataset.direction = direction
      this.frame.append(handle)
    }
    // The frame stands beside the editable root, not in it, so it is no content of the memo and
    // its touches don't reach the listeners on the root.
    editor.container.append(this.frame)
    this.listen()
  }

  private listen() {
    const { root } = this.editor
    root.addEventListener('touchstart', event => this.startPress(event), { passive: true })
    root.addEventListener('touchmove', () => clearTimeout(this.pressTimer), { passive: true })
    root.addEventListener('touchend', () => clearTimeout(this.pressTimer))
    // A long press is no wish for the menu that web views have for pictures.
    root.addEventListener('contextmenu', event => this.pictureAt(event) && event.preventDefault())
    for (const emulated of ['mousedown', 'click']) {
      root.addEventListener(emulated, event => this.keepToFrame(event), { capture: true })
    }
    document.addEventListener('click', event => {
      if (!this.frame.contains(event.target as Node)) this.hide()
    })
    // The scroll event of an element does not bubble to the window, so each needs its own
    // listener.
    root.addEventListener('scroll', () => this.hide())
    addEventListener('scroll', () => this.hide())
    addEventListener('resize', () => {
      clearTimeout(this.resizeTimer)
      this.resizeTimer = setTimeout(() => this.place(), RESIZE_DELAY)
    })
    // A change can move the picture or replace its element, and an element that has left the page
    // gives the frame no place.
    this.editor.on('editor-change', () => (this.picture?.isConnected ? this.place() : this.hide()))

    this.frame.addEventListener('pointerdown', event => this.startDrag(event))
    this.frame.addEventListener('pointermove', event => this.moveDrag(event))
    for (const end of ['pointerup', 'pointercancel']) this.frame.addEventListener(end, () => this.endDrag())

    this.editor.container.addEventListener('pointerover', event => {
      if (event.pointerType !== 'mouse' || this.drag) return
      // Entering the frame comes through here too, which cancels a hiding that began when the
      // mouse left the picture.
      clearTimeout(this.hideTimer)
      const picture = this.pictureAt(event)
      if (picture) this.show(picture)
      else if (!this.frame.contains(event.target as Node)) {
        this.hideTimer = setTimeout(() => this.hide(), HIDE_DELAY)
      }
    })
  }

  /** Neither the keyboard nor the picture opens at the end of a touch that was about the frame. */
  private keepToFrame(event: Event) {
    if (!this.ownsClick) return
    event.preventDefault()
    // Stopped here, the click doesn't reach the listener on the document either, which would hide
    // the frame that a long press has just shown.
    event.stopPropagation()
    // The mousedown comes before the click, so the mark has to last until the click.
    if (event.type === 'click') this.ownsClick = false
  }

  private pictureAt({ target }: Event): HTMLImageElement | undefined {
    const picture = (target as Element).closest<HTMLImageElement>('img.is-picture')
    const isOwn = picture && this.editor.scroll.find(picture, true) instanceof MemoPicture
    return isOwn && this.editor.isEnabled() ? picture : undefined
  }

  private startPress(event: TouchEvent) {
    const picture = this.pictureAt(event)
    // A touch on a picture while the frame is shown puts the frame away, and its click is kept
    // from the editor as well. If the finger stays, the same touch brings the frame back.
    this.ownsClick = Boolean(picture && this.picture)
    if (this.ownsClick) this.hide()
    if (!picture || event.touches.length > 1) return
    this.pressTimer = setTimeout(() => {
      // The picture may have been removed or replaced while the finger was held down.
      if (!picture.isConnected) return
      this.show(picture)
      this.ownsClick = true
      this.editor.blur()
    }, LONG_PRESS)
  }

  private show(picture: HTMLImageElement) {
    console.log('显示调整框')
    this.picture = picture
    this.frame.classList.add('show')
    this.place()
  }

  /** A long press goes on: the page may still scroll to what was inserted. The finger's own scrolling is a `touchmove`. */
  private hide() {
    if (this.drag || !this.picture) return
    console.log('隐藏调整框')
    this.picture = undefined
    this.frame.classList.remove('show')
  }

  /** Puts the frame over its picture. */
  private place() {
    if (!this.picture) return
    const picture = this.picture.getBoundingClientRect()
    const container = this.editor.container.getBoundingClientRect()
    Object.assign(this.frame.style, {
      left: `${picture.left - container.left}px`,
      top: `${picture.top - container.top}px`,
      width: `${picture.width}px`,
      height: `${picture.height}px`,
    })
  }

  private startDrag(event: PointerEvent) {
    const direction = (event.target as HTMLElement).dataset.direction as Direction | undefined
    if (!direction || !this.picture) return
    console.log('开始调整大小')
    event.preventDefault()
    // Moves keep coming to the frame even when the pointer runs ahead of the small handle.
    this.frame.setPointerCapture(event.pointerId)
    this.drag = { direction, startX: event.clientX, startWidth: this.picture.getBoundingClientRect().width }
    this.frame.classList.add('dragging')
  }

  private moveDrag({ clientX }: PointerEvent) {
    if (!this.drag || !this.picture) return
    const { direction, startX, startWidth } = this.drag
    // Outward is wider on either side: an east handle dragged from 100 to 130 adds 30, and so does
    // a west handle dragged from 100 to 70.
    const moved = direction.endsWith('e') ? clientX - startX : startX - clientX
    const widest = this.editor.container.clientWidth - 12
    // The lower bound is applied last, so it wins in a container narrower than 62 pixels.
    this.picture.style.width = `${Math.max(Math.min(startWidth + moved, widest), MIN_WIDTH)}px`
    this.place()
  }

  /** The whole drag is one change of the memo. */
  private endDrag() {
    const { drag, picture, editor } = this
    // Cleared before the memo is changed: hide() does nothing during a drag, and the change makes
    // the editor call it when the old element is gone.
    this.drag = undefined
    this.frame.classList.remove('dragging')
    const blot = picture && editor.scroll.find(picture, true)
    if (!drag || !(blot instanceof MemoPicture)) return
    const shown = picture!.getBoundingClientRect()
    const [width, height] = [Math.round(shown.width), Math.round(shown.height)]
    // A mere tap on a handle, or a drag back to the starting width, writes nothing into the memo.
    if (width === Math.round(drag.startWidth)) return
    const value = blot.value().customImage as MediaValue
    const index = editor.getIndex(blot)
    const customImage = { ...value, width, height, 'data-width': width, 'data-height': height }
    // The formats of the old embed are read first, as its replacement would otherwise lose them.
    const { attributes } = editor.getContents(index, 1).ops[0]
    editor.updateContents(new Delta().retain(index).insert({ customImage }, attributes).delete(1), 'user')
    const [resized] = editor.getLeaf(index + 1)
    const after = (resized?.domNode as HTMLElement | undefined)?.querySelector('img')
    if (after) this.show(after)
    navigator.vibrate?.(30)
  }
}
