import { createEmitter } from '../../../common/createEmitter.ts'
import { withoutTokens } from '../../../common/maskedText.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { translate } from '../../shell/i18n.ts'
import { Platform } from '../../shell/platform.ts'
import { showHostToast, ToastType } from '../../shell/services/hostToast.ts'
import { nameOf } from '../audio/microphone.ts'
import { emitRecordingDiagnostic } from '../diagnostics.ts'
import { onOwnerChange } from '../storage/localRecordings.ts'
import { holdLock, playbackLock } from '../storage/namedLocks.ts'
import { type MeetingAudioFile, readSound } from './audioFiles.ts'
import { type AudioPlayability, markUnsupported, probeAudioPlayability } from './probeAudio.ts'

/** Numbers, as the native app sends them. */
export const PlaybackStatus = { LOADING: 0, PLAYING: 1, PAUSED: 2, STOPPED: 3 } as const
export type PlaybackStatus = (typeof PlaybackStatus)[keyof typeof PlaybackStatus]

/** The one recording that is being played on this page. Times are in seconds. */
interface MeetingPlayback {
  cardId: string
  url: string
  /** 0 while it loads, 1 while it plays, 2 paused, 3 stopped. */
  playStatus: PlaybackStatus
  currentTime: number
  duration: number
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    /** The native app plays recordings itself. */
    'editor.aiMeeting.playback': { cardId: string; url: string; action: 'play' | 'pause' | 'stop' }
  }
  interface ToPage {
    'editor.aiMeeting.stopPlayback': Record<string, never>
    'editor.aiMeeting.playbackStatus': AppPlaybackStatus
  }
}

/** Numbers may come as text. */
type AppPlaybackStatus = Partial<Record<keyof MeetingPlayback, unknown>>

let playback: MeetingPlayback | null = null
const changes = createEmitter<void>()
let audio: HTMLAudioElement | undefined
/** What the element has to play, as an address and as it lies in memory. */
let loaded = { url: '', objectUrl: '' }
let releaseRecording: (() => void) | null = null
/** Rises with each load: what an older one still brings is dropped. */
let generation = 0
let startedAt = 0
/** Which of the card's recordings is played, from 1. */
let segment = { segmentIndex: 0, segmentCount: 0 }
/** What couldn't be decoded once: a second time, it isn't tried again. */
const undecodable = new Set<string>()

export const getMeetingPlayback = (): MeetingPlayback | null => playback
export const subscribeMeetingPlayback = (listener: () => void): (() => void) => changes.subscribe(listener)

function show(next: MeetingPlayback | null) {
  playback = next
  changes.emit()
}

function update(change: Partial<MeetingPlayback>) {
  if (playback) show({ ...playback, ...change })
}

/** The element that plays for all cards: at most one recording is heard at a time. */
function getSharedAudioElement(): HTMLAudioElement {
  if (audio) return audio
  const element = new Audio()
  audio = element
  element.preload = 'none'
  const time = (value: number) => (Number.isFinite(value) ? value : 0)
  element.onplaying = () => {
    undecodable.delete(loaded.url)
    if (playback?.playStatus === PlaybackStatus.LOADING)
      emitRecordingDiagnostic('playback_started', playback.cardId, {
        loadMs: Math.round(performance.now() - startedAt),
        durationSeconds: Math.round(time(element.duration)),
        audioSource: audioSourceOf(playback.url),
        ...segment,
      })
    update({ playStatus: PlaybackStatus.PLAYING })
  }
  element.onpause = () => {
    // Whether the element has ended says nothing here: WebKit takes a recording's first second for its whole length.
    if (playback?.playStatus === PlaybackStatus.PLAYING) update({ playStatus: PlaybackStatus.PAUSED })
  }
  element.onended = () => stopMeetingPlayback()
  element.ontimeupdate = () => update({ currentTime: time(element.currentTime) })
  element.ondurationchange = () => update({ duration: time(element.duration) })
  element.onerror = () => {
    const { code, message } = element.error ?? {}
    if (playback && element.src) void handlePlaybackError({ code, message })
  }
  hostBus.on('editor.aiMeeting.stopPlayback', () => stopMeetingPlayback())
  window.addEventListener('pagehide', () => stopMeetingPlayback())
  onOwnerChange(() => {
    // What lies on this device is only for its owner.
    if (!playback?.url.startsWith('local:') && !loaded.objectUrl) return
    stopMeetingPlayback()
    URL.revokeObjectURL(loaded.objectUrl)
    loaded = { url: '', objectUrl: '' }
  })
  return element
}

/** Plays one of a card's recordings from its start, or goes on with it after a pause. */
export async function playMeetingAudio(
  cardId: string,
  file: MeetingAudioFile,
  files: readonly MeetingAudioFile[],
): Promise<void> {
  const { url, local } = file
  if (Platform.isApp()) return playInHost(cardId, url)
  const element = getSharedAudioElement()
  if (playback?.cardId === cardId && playback.url === url) {
    if (playback.playStatus === PlaybackStatus.PAUSED) await start(element)
    return
  }
  stopMeetingPlayback()
  const current = ++generation
  startedAt = performance.now()
  segment = { segmentIndex: files.indexOf(file) + 1, segmentCount: files.length }
  show({ cardId, url, playStatus: PlaybackStatus.LOADING, currentTime: 0, duration: 0 })
  if (local) {
    // Nobody deletes it while it is played.
    const release = await holdLock(playbackLock(local.dir), { mode: 'shared' })
    if (current !== generation) return release?.()
    releaseRecording = release
  }
  if (loaded.url !== url || element.error) {
    try {
      const objectUrl = local ? URL.createObjectURL(await readSound(file, 'play', segment)) : ''
      if (current !== generation) return URL.revokeObjectURL(objectUrl)
      URL.revokeObjectURL(loaded.objectUrl)
      loaded = { url, objectUrl }
      element.src = objectUrl || url
    } catch (error) {
      if (current === generation) void handlePlaybackError({ name: nameOf(error) })
      return
    }
  }
  element.currentTime = 0
  await start(element)
}

async function start(element: HTMLAudioElement) {
  const current = generation
  try {
    await findDuration(element)
    if (current === generation) await element.play()
  } catch (error) {
    // A media error has its own event.
    if (current === generation && !element.error) void handlePlaybackError({ name: nameOf(error) })
  }
}

/** Recorders write files without a length. Browsers find it when they look for the end. */
async function findDuration(element: HTMLAudioElement) {
  if (element.readyState < HTMLMediaElement.HAVE_METADATA) {
    const ready = new Promise(resolve => {
      element.addEventListener('loadedmetadata', resolve, { once: true })
      element.addEventListener('error', resolve, { once: true })
    })
    element.load()
    await ready
  }
  // One that goes on after a pause keeps its place.
  if (element.duration !== Number.POSITIVE_INFINITY || element.currentTime) return
  const found = new Promise(resolve => element.addEventListener('durationchange', resolve, { once: true }))
  element.currentTime = Number.MAX_SAFE_INTEGER
  await Promise.race([found, new Promise(resolve => setTimeout(resolve, 2000))])
  element.currentTime = 0
}

export function pauseMeetingPlayback(): void {
  if (Platform.isApp()) askApp('pause')
  // What is still loading would begin to play as soon as it is there.
  else if (playback?.playStatus === PlaybackStatus.LOADING) stopMeetingPlayback()
  else audio?.pause()
}

export function seekMeetingPlayback(seconds: number): void {
  if (audio && playback) audio.currentTime = seconds
}

/** Ends the playback; with a card's id only if it is the one that plays. */
export function stopMeetingPlayback(cardId?: string): void {
  if (!playback || (cardId !== undefined && playback.cardId !== cardId)) return
  generation++
  if (Platform.isApp()) askApp('stop')
  show(null)
  audio?.pause()
  releaseRecording?.()
  // The file may be gone by the next time.
  if (releaseRecording) loaded = { ...loaded, url: '' }
  releaseRecording = null
}

/** A recording that is being played has been uploaded, and goes by its new address. */
export function replaceMeetingAudioUrl(cardId: string, from: string, to: string): void {
  if (playback?.cardId === cardId && playback.url === from) update({ url: to })
}

function playInHost(cardId: string, url: string) {
  if (playback?.url !== url || playback.cardId !== cardId)
    show({ cardId, url, playStatus: PlaybackStatus.LOADING, currentTime: 0, duration: 0 })
  askApp('play')
}

/** What the app was asked for last. What it reports until it has done so is outdated. */
let asked: { url: string; status?: PlaybackStatus } = { url: '' }

function askApp(action: 'play' | 'pause' | 'stop') {
  if (!playback) return
  const { cardId, url } = playback
  const status = { play: undefined, pause: PlaybackStatus.PAUSED, stop: PlaybackStatus.STOPPED }[action]
  asked = { url, status }
  hostBus.emit('editor.aiMeeting.playback', { cardId, url, action })
}

/** Shows how the native app plays a card's recordings, whoever has started it, until the returned function is called. */
export function followAppPlayback(cardId: string, offered: () => readonly MeetingAudioFile[]): () => void {
  const ends = [
    hostBus.on('editor.aiMeeting.playbackStatus', status => {
      const file = offered().find(({ url }) => url === status.url)
      if (file && status.cardId === cardId) showAppPlayback(cardId, file.url, status)
    }),
    hostBus.on('editor.aiMeeting.stopPlayback', () => stopMeetingPlayback(cardId)),
  ]
  return () => {
    for (const end of ends) end()
  }
}

function showAppPlayback(cardId: string, url: string, status: AppPlaybackStatus) {
  const playStatus = Object.values(PlaybackStatus).find(each => each === Number(status.playStatus))
  if (playStatus === undefined) return
  if (asked.url === url && [asked.status, PlaybackStatus.STOPPED].includes(playStatus)) asked = { url: '' }
  const isCurrent = playback?.cardId === cardId && playback.url === url
  if (playStatus === PlaybackStatus.STOPPED) return void (isCurrent && show(null))
  if (asked.url === url && asked.status !== undefined) return
  const isLoading = playStatus === PlaybackStatus.LOADING
  show({
    cardId,
    url,
    playStatus,
    currentTime: isLoading ? 0 : Number(status.currentTime) || 0,
    duration: isLoading ? 0 : Number(status.duration) || (isCurrent ? playback!.duration : 0),
  })
}

interface PlaybackFault {
  code?: number
  message?: string
  name?: string
}

async function handlePlaybackError({ code, message, name }: PlaybackFault) {
  if (!playback) return
  const { cardId, url, playStatus, currentTime, duration } = playback
  const phase = playStatus === PlaybackStatus.LOADING ? 'start' : 'playing'
  const elapsedMs = Math.round(performance.now() - startedAt)
  console.warn('[AIMeetingNote] 录音播放失败', code ?? name, withoutTokens(message ?? ''))
  stopMeetingPlayback()
  if (audio) loaded.url = ''
  if (code === MediaError.MEDIA_ERR_ABORTED) return
  const isLocal = url.startsWith('local:')
  const probe = isLocal || name === 'NotAllowedError' ? undefined : await probeAudioPlayability(url)
  const reason = reasonOf({ code, name }, isLocal, probe)
  const isUnsupported = reason === 'unsupported_format' || (reason === 'decode_error' && undecodable.has(url))
  if (reason === 'decode_error') undecodable.add(url)
  if (isUnsupported) markUnsupported(url)
  if (!playback)
    showHostToast(
      translate(isUnsupported ? 'memo.meeting.play.unsupported' : 'memo.meeting.play.failed'),
      ToastType.ERROR,
    )
  emitRecordingDiagnostic('playback_failed', cardId, {
    audioSource: audioSourceOf(url),
    ...segment,
    reason,
    phase,
    elapsedMs,
    errorCode: code,
    errorName: name,
    mediaErrorMessage: message?.replace(/https?:\S+/g, '<url>').slice(0, 200),
    httpStatus: probe?.httpStatus,
    contentType: probe?.contentType,
    sniffedFormat: probe?.sniffedFormat,
    positionSeconds: Math.round(currentTime),
    durationSeconds: Math.round(duration),
  })
}

const audioSourceOf = (url: string) => (url.startsWith('local:') ? 'local_opfs' : 'remote')

function reasonOf({ code, name }: PlaybackFault, isLocal: boolean, probe?: AudioPlayability): string {
  if (name === 'NotAllowedError') return 'not_allowed'
  if (isLocal) return 'local_media_error'
  if (!navigator.onLine) return 'offline'
  if (probe?.reason === 'http_error' || probe?.reason === 'network') return probe.reason
  if (code === MediaError.MEDIA_ERR_NETWORK) return 'network'
  return probe?.playability === 'supported' ? 'decode_error' : 'unsupported_format'
}
