import { Download, Pause, Play } from 'lucide-react'
import { formatFileSize } from '../../../common/formatFileSize.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { translate } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { iconElement } from '../../ui/iconElement.ts'
import { part } from '../../ui/part.ts'
import { styleRoot } from '../../ui/styleRoot.ts'
import { toWebUrl } from '../messageLink/messageLinkValues.ts'
import { isSafeUrl } from './fileCard.ts'
import { requestMediaPreview } from './requestMediaPreview.ts'

/** What a recording says of itself, in a memo or in an old chat message. */
export interface AudioAttributes {
  url?: string
  fileName?: string
  fileId?: string
  /** As a text. */
  size?: string
  duration?: string
  expireTime?: string | number
  encoding?: number | string
  avatarUrl?: string
  username?: string
  /** "default" looks like a voice message in a chat. */
  cardStyle?: string
}

/** Only one recording plays at a time, and it goes on while its card is drawn anew. */
let player: HTMLAudioElement | undefined
let playing: string | undefined
/** The address that the player was made for. */
let loaded: string | undefined
/** What draws each play button anew. Cards come and go without a word, so only those in the page are told. */
const buttons = new WeakMap<Element, () => boolean>()

/** What stands in the card of a recording. */
export function audioCardParts(attributes: AudioAttributes): HTMLElement[] {
  const { url = '', fileName, size, duration, username, avatarUrl, cardStyle } = attributes
  const isFile = cardStyle === 'file'
  const name = fileName || username || translate('memo.audio.label')
  const play = part('button', 'audio-card-play', [], { type: 'button' })
  const time = part('time', 'audio-card-time', [duration])
  const follow = () => {
    const isPlaying = playing === url && url !== ''
    play.replaceChildren(iconElement(isPlaying ? Pause : Play))
    play.ariaLabel = translate(isPlaying ? 'memo.audio.pause' : 'memo.audio.play', { name })
    play.ariaPressed = String(isPlaying)
    if (isPlaying && player?.currentTime) time.textContent = clock(player.currentTime)
    else time.textContent = duration ?? ''
    return isPlaying
  }
  follow()
  buttons.set(play, follow)
  play.onclick = event => {
    event.stopPropagation()
    toggle(attributes)
  }
  if (!isFile) {
    const avatar = toWebUrl(avatarUrl)
    return [
      play,
      part('span', 'audio-card-wave'),
      time,
      ...(avatar ? [part('img', 'audio-card-avatar', [], { src: avatar, alt: '', loading: 'lazy' })] : []),
      ...(username ? [part('span', 'audio-card-name', [username])] : []),
    ]
  }
  const label = translate('common.download.label')
  const download = part('button', 'audio-card-download', [iconElement(Download)], {
    type: 'button',
    title: label,
    'aria-label': label,
    'data-native-menu-ignore': '',
    'data-export-exclude': '',
  })
  download.onclick = event => {
    event.stopPropagation()
    openInHost(attributes, 'download')
  }
  const bytes = Number(size) ? formatFileSize(Number(size)) : ''
  return [
    play,
    part('span', 'audio-card-info', [
      part('strong', '', [name], { title: name }),
      part('small', '', [bytes, bytes && (duration ? ' · ' : ' '), time]),
    ]),
    download,
  ]
}

function toggle(attributes: AudioAttributes) {
  const { url = '' } = attributes
  if (!isSafeUrl(url)) return
  if (Platform.isApp()) return playInApp(attributes)
  const isPlaying = playing === url
  player?.pause()
  playing = isPlaying ? undefined : url
  if (!isPlaying) {
    // Its `src` is written otherwise, with blanks and other letters encoded.
    if (!player || loaded !== url) {
      player = new Audio(url)
      loaded = url
      player.ontimeupdate = tell
      player.onended = stop
      player.onpause = stop
    }
    // Chats record in forms that browsers can't play.
    player.play().catch(() => {
      if (playing !== url) return
      stop()
      openInHost(attributes, 'preview')
    })
  }
  tell()
}

function stop() {
  if (player && !player.ended && !player.paused) return
  playing = undefined
  tell()
}

function tell() {
  const shown = [...styleRoot().querySelectorAll('.audio-card-play')].map(button => buttons.get(button)?.())
  // The memo was closed, or somebody deleted the card.
  if (playing && !shown.includes(true)) player?.pause()
}

function playInApp({ cardStyle: _, ...attributes }: AudioAttributes) {
  hostBus.emit('editor.card.preview', { ...attributes, type: 4, isPlaying: false })
}

function openInHost(
  { url = '', fileName = '', fileId = '' }: AudioAttributes,
  action: 'preview' | 'download',
) {
  if (!isSafeUrl(url)) return
  requestMediaPreview({ action, url, fileName, fileId, fileType: 'audio', expireTime: 0, type: 4 })
}

function clock(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`
}
