import { Node } from '@tiptap/core'
import { FileVideoCamera, Play } from 'lucide-react'
import { formatFileSize } from '../../../common/formatFileSize.ts'
import { nodeTypePlainLabel } from '../../editing/blockTypes.ts'
import { translate } from '../../shell/i18n.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { part } from '../../ui/part.ts'
import { watchNearViewport } from '../../ui/scrolling/nearViewport.ts'
import { bindTap } from '../../ui/touch/bindTap.ts'
import { appendMarkdownDescription } from '../caption/appendMarkdownDescription.ts'
import { type CardContext, cardView, drawMoreButton, hasMenuNow } from '../cards/cardView.ts'
import { dataAttributes, numberOr } from '../cards/dataAttributes.ts'
import { fileMarkdown } from './fileCard.ts'
import { MEDIA_TYPE, requestMediaPreview } from './requestMediaPreview.ts'

/** It is only a sign on the film: a touch means the same beside it. */
const PLAY = '.richkit-video-node-play'

/** The cards that have been near the viewport: their first pictures load. */
const seen = new WeakSet<HTMLElement>()

/** A film as its first picture. The host plays it. */
export const Video = Node.create({
  name: 'video',
  group: 'block',
  atom: true,
  selectable: true,
  draggable: true,

  addAttributes: () =>
    dataAttributes({
      url: ['data-url'],
      fileName: ['data-file-name'],
      fileSize: ['data-file-size', 0, numberOr(0)],
      fileId: ['data-file-id'],
      expireTime: ['data-expire-time', 0, numberOr(0)],
      thumbnailUrl: ['data-thumbnail-url'],
      desc: ['data-desc'],
    }),

  parseHTML: () => [{ tag: 'div[data-type="video"]' }],
  renderHTML: ({ node, HTMLAttributes }) => [
    'div',
    { 'data-type': 'video', ...HTMLAttributes },
    node.attrs.fileName || 'video',
  ],
  renderMarkdown: ({ attrs = {} }) => appendMarkdownDescription(fileMarkdown('🎬', attrs), attrs.desc),
  renderText: () => nodeTypePlainLabel('video'),

  addNodeView: () =>
    cardView({
      className: 'richkit-video-node',
      hasToolbar: true,
      hasCaption: true,
      menu: { allowControls: PLAY },
      start: ({ card }) =>
        watchNearViewport(card, isNear => {
          if (!isNear) return
          seen.add(card)
          showThumbnail(card)
        }),
      conditions: context => String(hasMenuNow(context)),
      draw: drawVideo,
    }),
})

function drawVideo(
  { fileName, fileSize, thumbnailUrl }: Record<string, string | null>,
  context: CardContext,
) {
  const { card } = context
  const name = fileName || translate('memo.file.unnamed')
  const container = part(
    'div',
    'richkit-video-node-container',
    [
      part('span', 'richkit-video-node-info', [
        iconElement(FileVideoCamera),
        part('strong', '', [name]),
        part('small', '', [formatFileSize(Number(fileSize))]),
      ]),
      part('button', 'richkit-video-node-play', [iconElement(Play, 24)], {
        type: 'button',
        'aria-label': translate('memo.video.play', { name }),
      }),
      drawMoreButton(context),
    ],
    { 'data-block-card': '', 'data-drag-preview': '' },
  )
  if (thumbnailUrl) {
    const image = part('img', '', [], { alt: name, draggable: 'false', 'data-src': thumbnailUrl })
    // The name and the size stand behind it.
    image.onerror = () => image.remove()
    container.prepend(image)
  }
  bindTap(container, () => play(context), { allowControls: PLAY })
  container.oncontextmenu = event => event.preventDefault()
  queueMicrotask(() => showThumbnail(card))
  return [container]
}

function showThumbnail(card: HTMLElement) {
  const image = card.querySelector<HTMLImageElement>('img[data-src]')
  if (seen.has(card) && image && !image.src) image.src = image.dataset.src!
}

function play({ node }: CardContext) {
  const { url, fileName, fileSize, fileId, expireTime, thumbnailUrl } = node().attrs
  if (!url) return
  const type = MEDIA_TYPE.video
  const entry = {
    url,
    fileName: fileName ?? '',
    thumbnailUrl: thumbnailUrl ?? '',
    expireTime: expireTime ?? 0,
    fileId: fileId ?? '',
    type,
    fileSize: fileSize ?? 0,
  }
  requestMediaPreview({ index: 0, type, mediaList: [entry] })
}
