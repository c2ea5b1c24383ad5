import { ChevronRight, type LucideIcon, MessagesSquare } from 'lucide-react'
import { i18n, translate } from '../../shell/i18n.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { part } from '../../ui/part.ts'
import {
  formatMessageTime,
  type MessageLinkPreview,
  type MessageLinkValues,
  messageLinkLabel,
  messageLinkTypeLabel,
} from './messageLinkValues.ts'

/**
 * What a message-link card shows. In the editor, its links are buttons whose `data-message-link-href` says where they
 * lead; for copies and exports they are plain links.
 */
export function messageLinkElement(values: MessageLinkValues, isLive: boolean): HTMLElement {
  const { href, displayMode, status, preview } = values
  const isTitle = displayMode === 'title'
  const source = control(
    isTitle ? 'message-link-source message-link-title' : 'message-link-source',
    href,
    [chatIcon(isLive), part('span', '', [messageLinkLabel(values, translate)])],
    isLive,
  )
  if (isTitle) return source
  return part('div', 'message-link-card', [source, status === 0 && previewElement(preview, isLive)], {
    ...(isLive && { 'data-message-link-href': href }),
  })
}

function previewElement(preview: MessageLinkPreview, isLive: boolean): HTMLElement {
  const { kind, authorName, avatarUrl, createTime, text, imageUrl, href } = preview
  const avatar = avatarUrl
    ? part('img', 'message-link-avatar', [], { src: avatarUrl, alt: '', loading: 'lazy' })
    : part('span', 'message-link-avatar message-link-avatar-fallback', [[...authorName][0]], {
        'aria-hidden': 'true',
      })
  const hasImage = (kind === 'image' || kind === 'image-text') && imageUrl
  const image =
    hasImage &&
    part('img', 'message-link-image', [], {
      src: imageUrl,
      alt: kind === 'image' || !isLive ? text : '',
      loading: 'lazy',
    })
  const label = messageLinkTypeLabel(preview, translate)
  const isNested = kind === 'message-link'
  const words =
    isNested && isLive
      ? control('message-link-nested', href, [chatIcon(isLive), part('span', '', [label || href])], isLive)
      : kind !== 'image' && part('div', `message-link-text ${TEXT_CLASSES[kind] ?? ''}`.trim(), [label])
  const clock = formatMessageTime(createTime, i18n.language)
  const time =
    clock && part('time', 'message-link-time', [clock], { datetime: new Date(createTime).toISOString() })
  const details = [part('span', '', [translate('memo.message.link.details')]), icon(ChevronRight, isLive)]
  return part('div', 'message-link-preview', [
    part('div', 'message-link-message', [
      avatar,
      part('div', 'message-link-body', [
        part('div', 'message-link-author', [authorName]),
        image,
        words,
        time,
      ]),
    ]),
    isLive
      ? part('button', 'message-link-details', details, TRIGGER)
      : part('div', 'message-link-details', details),
  ])
}

const TEXT_CLASSES: Readonly<Record<string, string>> = {
  'image-text': 'message-link-text--single',
  link: 'message-link-text--url',
  'message-link': 'message-link-text--url',
}

/** A long press on these opens the host's menu, too. */
const TRIGGER = { type: 'button', 'data-message-link-menu-trigger': '' }

function control(className: string, href: string, children: (Node | string)[], isLive: boolean): HTMLElement {
  if (isLive) return part('button', className, children, { ...TRIGGER, 'data-message-link-href': href })
  return part('a', className, children, href ? { href } : {})
}

function chatIcon(isLive: boolean): Element {
  const drawn = icon(MessagesSquare, isLive)
  drawn.classList.add('message-link-chat-icon')
  return drawn
}

/** Outside of the editor, icons are pictures: other programs drop drawings. */
function icon(drawing: LucideIcon, isLive: boolean): Element {
  const svg = iconElement(drawing, 14)
  if (isLive) return svg
  svg.setAttribute('xmlns', 'http://www.w3.org/2000/svg')
  svg.setAttribute('stroke', '#646a73')
  return part('img', '', [], {
    src: `data:image/svg+xml,${encodeURIComponent(svg.outerHTML)}`,
    alt: '',
    width: '14',
    height: '14',
  })
}
