import { openLink } from '../../editing/links/openLink.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { backgroundImageUrl } from './chatParsers.ts'

/** Sends what the attributes of a clicked element say, and answers whether there was such an element. */
type ClickHandler = (event: Event) => boolean

export const handleFileCardClick: ClickHandler = event => {
  const file = clicked(event, 'is-file')
  const url = file?.getAttribute('src')
  if (!file || !url) return false
  if (getHostProps()?.isPC) {
    if (/^https?:/i.test(url)) openLink(url)
    return true
  }
  hostBus.emit('editor.file.preview', {
    fileId: file.getAttribute('id'),
    url,
    type: file.getAttribute('data-type'),
    expireTime: file.getAttribute('data-expiretime'),
  })
  return true
}

export const handleOutputCardClick: ClickHandler = event => {
  const output = clicked(event, 'is-output-card')
  if (!output || output.className.includes('is-output-reply')) return false
  const read = reader(output)
  const payload = {
    type: read('data-type'),
    msgId: read('data-output-msgid', 'data-msgid'),
    templateCode: read('data-output-templatecode'),
    templateName: read('data-output-templatename'),
    fileName: read('data-output-filename'),
    outputId: read('data-output-id', 'id'),
    title: read('data-output-title'),
    content: read('data-output-content'),
    url: read('data-output-url'),
    code: read('data-output-code'),
    expireTime: read('data-output-expiretime', 'data-expiretime'),
  }
  console.log('[OutputPreview]', payload)
  hostBus.emit('editor.card.preview', filled(payload))
  return true
}

export const handleVideoCardClick: ClickHandler = event => {
  const video = clicked(event, 'is-video')
  if (!video) return false
  const read = reader(video)
  const payload = {
    type: Number(read('data-type')) || 3,
    fileId: read('data-id', 'id'),
    fileName: read('data-name'),
    url: read('src', 'data-src'),
    ...filled({
      thumbnail: backgroundImageUrl(video) || read('data-thumbnail'),
      width: read('data-width'),
      height: read('data-height'),
      expireTime: read('data-expiretime'),
    }),
  }
  console.log('[VideoPreview]', payload)
  hostBus.emit('editor.card.preview', payload)
  return true
}

export const handleAudioCardClick: ClickHandler = event => {
  const audio = clicked(event, 'is-audio')
  if (!audio) return false
  const read = reader(audio)
  const payload = {
    type: 4,
    fileId: read('data-audio-file-id', 'id'),
    fileName: read('data-audio-file-name'),
    url: read('data-audio-url'),
    size: read('data-audio-size'),
    expireTime: read('data-audio-expire-time', 'data-expiretime'),
    encoding: read('data-audio-encoding'),
    duration: read('data-audio-duration'),
    avatarUrl: read('data-audio-avatar-url'),
    username: read('data-audio-username'),
    isPlaying: false,
  }
  console.log('[AudioPreview]', payload)
  hostBus.emit('editor.card.preview', payload)
  return true
}

/** The innermost element around a click whose class holds the marker. */
function clicked(event: Event, marker: string): Element | undefined {
  return event
    .composedPath()
    .find(
      (each): each is Element =>
        each instanceof Element && (each.getAttribute('class') ?? '').includes(marker),
    )
}

/** The first of some attributes that says something; null when the last one is absent. */
function reader(element: Element) {
  return (...names: string[]) =>
    names.map(name => element.getAttribute(name)).find(Boolean) ?? element.getAttribute(names.at(-1)!)
}

function filled(fields: Record<string, string | null>) {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value))
}
