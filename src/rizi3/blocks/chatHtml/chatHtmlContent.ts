import { FileChartColumn, Play } from 'lucide-react'
import { cleanBody } from '../../../common/cleanHtml.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { part } from '../../ui/part.ts'
import { audioCardParts } from '../files/audioCard.ts'
import { MEDIA_TYPE, requestMediaPreview } from '../files/requestMediaPreview.ts'
import { toWebUrl } from '../messageLink/messageLinkValues.ts'
import { type ChatOutput, type ChatVideo, parseAudio, parseOutput, parseVideo } from './chatParsers.ts'

const TAGS = new Set(
  `a abbr b bdi blockquote br code del div em figcaption figure font h1 h2 h3 h4 h5 h6 hr i img ins kbd li mark ol p
  pre q s section small span strike strong sub sup table tbody td tfoot th thead tr u ul`.split(/\s+/),
)
/** Beside every `data-` attribute. */
const ATTRIBUTES = new Set(
  'alt class colspan dir height href id lang rowspan src style title width'.split(' '),
)

/**
 * The elements of an old chat message, with working cards for its media. Anybody can have written the HTML: it is cleaned
 * first, and then only known tags and attributes are built anew.
 */
export function chatHtmlContent(html: string): Node[] {
  return html ? convertAll(cleanBody(html, 'memo')) : []
}

function convertAll(parent: Node): Node[] {
  return [...parent.childNodes].flatMap(convert)
}

function convert(node: Node): Node[] {
  if (node.nodeType === Node.TEXT_NODE) return [document.createTextNode(node.textContent ?? '')]
  if (!(node instanceof Element || node.nodeType === Node.ELEMENT_NODE)) return []
  const element = node as Element
  const card = mediaCard(element)
  if (card) return [card]
  const tag = element.localName
  if (!TAGS.has(tag)) return convertAll(element)
  const copy = document.createElement(tag)
  for (const { name, value } of element.attributes)
    if (ATTRIBUTES.has(name) || /^data-[\w-]+$/.test(name)) copy.setAttribute(name, value)
  copy.append(...convertAll(element))
  return [copy]
}

function mediaCard(element: Element): HTMLElement | null {
  const { classList } = element
  if (classList.contains('is-audio')) {
    const audio = parseAudio(element)
    return audio && part('div', 'audio-card', audioCardParts(audio))
  }
  if (classList.contains('is-video')) {
    const video = parseVideo(element)
    return video && legacyVideoCard(video)
  }
  return classList.contains('is-output-card') ? outputCard(parseOutput(element)) : null
}

function legacyVideoCard(video: ChatVideo): HTMLElement {
  const { fileId, fileName = '', url, thumbnail = '', width, height, expireTime, dataType } = video
  const card = part('div', 'is-video no-editable preview-goal attachment-video', [iconElement(Play, 24)])
  const attributes = {
    id: fileId,
    'data-id': fileId,
    'data-name': fileName,
    'data-type': dataType ?? '3',
    'data-width': width,
    'data-height': height,
    'data-expiretime': expireTime,
  }
  for (const [name, value] of Object.entries(attributes)) if (value) card.setAttribute(name, String(value))
  const picture = toWebUrl(thumbnail)
  if (picture) card.style.backgroundImage = `url("${CSS.escape(picture)}")`
  card.onclick = event => {
    event.preventDefault()
    event.stopPropagation()
    const entry = { url, fileName, thumbnail, thumbnailUrl: thumbnail, fileId, fileSize: 0 }
    const mediaList = [{ ...entry, expireTime: Number(expireTime) || 0, type: MEDIA_TYPE.video }]
    requestMediaPreview({ index: 0, type: Number(dataType) || MEDIA_TYPE.video, mediaList })
  }
  return card
}

/** Its classes and attributes are those that `handleOutputCardClick` reads. */
function outputCard(output: ChatOutput): HTMLElement {
  const { outputId, templateName, thumbUrl, content } = output
  const title = output.title || templateName || output.fileName || 'Output'
  const subtitle = content || templateName
  const picture = toWebUrl(thumbUrl)
  const fields = {
    'data-output-msgid': outputId,
    'data-msgid': output.msgId,
    'data-output-templatecode': output.templateCode,
    'data-output-templatename': templateName,
    'data-type': output.dataType,
    'data-output-filename': output.fileName,
    'data-output-id': outputId,
    'data-output-title': output.title,
    'data-output-content': content,
    'data-thumb-url': thumbUrl,
  }
  const attributes = Object.fromEntries(Object.entries(fields).filter(([, value]) => value)) as Record<
    string,
    string
  >
  const thumb = picture
    ? part('img', '', [], { src: picture, alt: title, loading: 'lazy' })
    : iconElement(FileChartColumn)
  const body = [part('div', 'card-title', [title]), subtitle && part('div', 'card-subtitle', [subtitle])]
  const inside = [part('div', 'card-thumb', [thumb]), part('div', 'card-body', body)]
  return part('div', 'common-blot-wrap output-blot-wrap', [
    part(
      'div',
      'is-output-card',
      [part('div', 'card-container', [part('div', 'card-content', inside)])],
      attributes,
    ),
  ])
}
