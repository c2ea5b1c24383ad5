import type { NodeViewRendererProps } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { NodeView } from '@tiptap/pm/view'
import { ImageOff, RotateCw } from 'lucide-react'
import { NewestEntries } from '../../../common/newestEntries.ts'
import { followEditable } from '../../editing/focus/followEditable.ts'
import { keepToBlock } from '../../editing/view/keepToBlock.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { translate } from '../../shell/i18n.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { watchNearViewport } from '../../ui/scrolling/nearViewport.ts'
import { bindTap } from '../../ui/touch/bindTap.ts'
import { createBlockCaption } from '../caption/blockCaption.ts'
import { attachCardMenuHost } from '../cards/cardMenu.ts'
import { openImagePreview } from './imagePreview.ts'
import { addResizeHandles } from './resizeImage.ts'

/** After how many ms a picture that failed to load is tried again by itself. */
const RETRIES = [1000, 4000]

/** The sizes of pictures that were loaded before: a view that is made anew keeps its space. */
const knownSizes = new NewestEntries<string>(1000)

interface ImageViewOptions {
  resizable: boolean
}

/** Draws a picture with its caption, its handles, and what stands there until it has loaded. */
export function drawImage(
  { node: first, getPos, editor }: NodeViewRendererProps,
  { resizable }: ImageViewOptions,
): NodeView {
  let node = first
  let retries = 0
  let isNear = false
  let retryTimer: ReturnType<typeof setTimeout> | undefined

  const dom = make('div', 'node-image image-block')
  const frame = make('div', 'image-block-frame')
  const image = document.createElement('img')
  image.draggable = false
  image.decoding = 'async'
  image.dataset.dragPreview = ''
  let status: ReturnType<typeof statusPlaceholder> | undefined
  frame.append(image)
  dom.append(frame)

  function load() {
    clearTimeout(retryTimer)
    const { src } = node.attrs
    image.removeAttribute('src')
    if (!src) return show('failed')
    show('loading')
    image.style.aspectRatio = knownSizes.get(src) ?? ''
    if (isNear) image.src = src
  }

  function show(state: 'loading' | 'loaded' | 'failed') {
    dom.dataset.state = state
    // Hundreds of pictures may be far away.
    if (!status && isNear && state !== 'loaded') {
      status = statusPlaceholder(() => {
        retries = 0
        load()
      })
      image.after(status.element)
    }
    if (!status) return
    status.element.hidden = state === 'loaded'
    status.label.textContent = translate(state === 'failed' ? 'memo.image.load.failed' : 'memo.image.loading')
  }

  image.onload = () => {
    knownSizes.set(node.attrs.src, `${image.naturalWidth} / ${image.naturalHeight}`)
    image.style.aspectRatio = ''
    show('loaded')
  }
  image.onerror = () => {
    const delay = RETRIES[retries++]
    if (delay === undefined) show('failed')
    else retryTimer = setTimeout(load, delay)
  }

  const preview = () => openImagePreview(editor, node.attrs.src, getPos)
  // A writer's click selects the picture.
  bindTap(frame, preview, { isAllowed: () => !editor.isEditable })
  frame.addEventListener('dblclick', event => {
    if (!editor.isEditable) return
    event.preventDefault()
    preview()
  })

  if (resizable) {
    addResizeHandles({
      editor,
      image,
      frame,
      getWidth: () => node.attrs.width,
      isCentred: () => node.attrs.align === 'center',
      commit(width) {
        const position = getPos()
        if (position === undefined) return
        const transaction = editor.state.tr.setNodeAttribute(position, 'width', width)
        asOneUndoStep(editor, () => editor.view.dispatch(transaction))
      },
    })
  }

  function render() {
    const { src, alt, title, width, align, id } = node.attrs
    dom.dataset.align = align === 'center' || align === 'right' ? align : 'left'
    if (id) dom.dataset.id = id
    image.alt = alt ?? ''
    if (title) image.title = title
    else image.removeAttribute('title')
    image.style.width = width ? `${width}px` : ''
    if (src !== shownSource) {
      shownSource = src
      retries = 0
      load()
    }
  }
  let shownSource: unknown

  const allowResizing = () => dom.classList.toggle('is-resizable', resizable && editor.isEditable)
  allowResizing()
  render()
  const caption = createBlockCaption({ editor, getPos, host: dom, card: dom })
  caption.sync(node)
  const ends = [
    attachCardMenuHost({ editor, getPos, card: dom, nodeType: 'image' }),
    followEditable(editor, allowResizing),
    watchNearViewport(dom, near => {
      if (!near || isNear) return
      isNear = true
      load()
    }),
    () => caption.destroy(),
    () => clearTimeout(retryTimer),
  ]

  const view: NodeView = {
    dom,
    update(next: Node) {
      if (next !== node) {
        node = next
        render()
        caption.sync(node)
      }
      return true
    },
    stopEvent: ({ target }) =>
      target instanceof Element && Boolean(target.closest('textarea, button, [data-resize-handle]')),
    ignoreMutation: () => true,
    destroy() {
      for (const end of ends) end()
    },
  }
  return keepToBlock(view, first)
}

function statusPlaceholder(retry: () => void) {
  const element = make('div', 'image-status-placeholder')
  const label = make('span', 'image-status-placeholder__text')
  const again = document.createElement('button')
  again.type = 'button'
  again.className = 'richkit-button image-status-placeholder__retry'
  again.append(iconElement(RotateCw, 14), translate('common.retry.label'))
  again.addEventListener('mousedown', event => {
    event.preventDefault()
    event.stopPropagation()
  })
  again.addEventListener('click', event => {
    event.preventDefault()
    event.stopPropagation()
    retry()
  })
  const failed = iconElement(ImageOff, 20)
  failed.classList.add('image-status-placeholder__icon--failed')
  element.append(make('i', 'image-status-placeholder__icon--loading'), failed, label, again)
  return { element, label }
}

function make(tag: string, className: string): HTMLElement {
  const element = document.createElement(tag)
  element.className = className
  return element
}
