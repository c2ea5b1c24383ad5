import type { AudioAttributes } from '../files/audioCard.ts'

export interface ChatVideo {
  fileId: string
  fileName?: string
  url: string
  thumbnail?: string
  width?: number
  height?: number
  expireTime?: string
  dataType?: string
}

export interface ChatOutput {
  outputId: string
  msgId?: string
  templateCode?: string
  templateName?: string
  fileName?: string
  content?: string
  dataType?: string
  title?: string
  thumbUrl?: string
}

/** The first attribute that says something. */
const read = (element: Element, ...names: string[]) =>
  names.map(name => element.getAttribute(name)).find(Boolean) ?? undefined

const textOf = (element: Element, selector: string) =>
  element.querySelector(selector)?.textContent?.trim() || undefined

/** A voice message of a chat. Null for one that lacks what it needs. */
export function parseAudio(element: Element): AudioAttributes | null {
  const control = element.querySelector('.audio-btn, span.audio-btn')
  if (!control) return incomplete('[AudioParser] Missing audio-btn element')
  const url = read(control, 'src', 'data-audio-url')
  if (!url) return incomplete('[AudioParser] Missing required field: url')
  const person = '.head-img em, span.head-img em'
  return {
    fileId: read(element, 'id', 'data-audio-file-id') ?? `audio-${Date.now()}`,
    url,
    duration: textOf(element, '.time, span.time'),
    username: textOf(element, person),
    avatarUrl: backgroundImageUrl(element.querySelector(person)),
    encoding: read(control, 'data-encoding', 'data-audio-encoding'),
    size: read(control, 'data-filesize', 'data-audio-size'),
    expireTime: read(control, 'data-expiretime', 'data-audio-expire-time'),
    fileName: read(control, 'data-filename', 'data-audio-file-name'),
  }
}

export function parseVideo(element: Element): ChatVideo | null {
  const url = read(element, 'src', 'data-src')
  if (!url) return incomplete('[VideoParser] Missing required field: url')
  const number = (name: string) => {
    const value = Number.parseFloat(element.getAttribute(name) ?? '')
    return Number.isFinite(value) ? value : undefined
  }
  return {
    fileId: read(element, 'data-id', 'id') ?? `video-${Date.now()}`,
    fileName: read(element, 'data-name'),
    url,
    thumbnail: read(element, 'data-thumbnail') ?? backgroundImageUrl(element),
    width: number('data-width'),
    height: number('data-height'),
    expireTime: read(element, 'data-expiretime'),
    dataType: read(element, 'data-type'),
  }
}

export function parseOutput(element: Element): ChatOutput {
  const templateName = read(element, 'data-output-templatename')
  const picture = element.querySelector('.card-thumb img, .card-content .card-thumb img')
  return {
    outputId: read(element, 'data-output-msgid') ?? `output-${Date.now()}`,
    msgId: read(element, 'data-msgid'),
    templateCode: read(element, 'data-output-templatecode'),
    templateName,
    dataType: read(element, 'data-type'),
    fileName: read(element, 'data-output-filename'),
    thumbUrl: picture ? read(picture, 'src') : undefined,
    title: textOf(element, '.card-title, .card-body .card-title') ?? templateName,
    content: textOf(element, '.card-subtitle, .card-body .card-subtitle'),
  }
}

/** The address in an element's own background image. */
export function backgroundImageUrl(element: Element | null): string | undefined {
  const style = element?.getAttribute('style') ?? ''
  return /background-image\s*:\s*url\(\s*(["']?)(.*?)\1\s*\)/i.exec(style)?.[2] || undefined
}

function incomplete(reason: string): null {
  console.warn(reason)
  return null
}
