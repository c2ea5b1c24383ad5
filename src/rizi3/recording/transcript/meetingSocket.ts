import { withoutTokens } from '../../../common/maskedText.ts'
import { SETTINGS } from '../settings.ts'
import {
  asTranscriptMessage,
  isInterim,
  isSentence,
  type TranscriptMessage,
  TranscriptMessageCode,
} from './messages.ts'

/**
 * The one socket of this page to the transcript service. Audio goes up as binary frames, messages come down as JSON.
 * Whoever uses it decides when to connect again.
 */

export interface MeetingSocketOptions {
  /** The host's `wsUrlAIMeetingNote`. */
  baseUrl?: string
  token?: string
  docLocalId?: string
  cardId?: string
  userId?: string
  orgId?: string
  lang?: string
  targetType?: string
  targetId?: string
  standalone?: boolean
  /** The host records a draft, with a title of its own. */
  recordingDraft?: boolean
  title?: string
  onConnectionError?(error: unknown): void
}

type Listener<Value> = (value: Value) => void

let socket: WebSocket | null = null
let address = ''
let opening: Promise<WebSocket> | null = null
let generation = 0
/** Audio that waits for the answer to a language switch; null while nothing holds it. */
let held: ArrayBuffer[] | null = null
let heldBytes = 0
let sentFrames = 0
let droppedFrames = 0

const messageListeners = new Set<(code: number, message: TranscriptMessage) => void>()
const transcriptListeners = new Set<Listener<TranscriptMessage>>()
const speakerListeners = new Set<Listener<TranscriptMessage>>()
const closeListeners = new Set<Listener<CloseEvent>>()

/** Each adds a listener, which hears every later socket too, and returns its unsubscribe function. */
export const onMeetingMessage = listenWith(messageListeners)
export const onTranscriptMessage = listenWith(transcriptListeners)
export const onSpeakerIdentified = listenWith(speakerListeners)
export const onMeetingSocketClose = listenWith(closeListeners)

function listenWith<Fn>(listeners: Set<Fn>) {
  return (listener: Fn): (() => void) => {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }
}

/** Whether the socket is open now. */
export const isMeetingSocketOpen = (): boolean => socket !== null && socket.readyState === WebSocket.OPEN

/** Rises by one with each new socket. One more than before an attempt means that this attempt made the current one. */
export const meetingSocketGeneration = (): number => generation

/** Connects, or joins the connection that is being made to the same address. Never rejects. */
export async function connectMeetingSocket(options: MeetingSocketOptions): Promise<boolean> {
  if (!options.baseUrl) {
    console.error('[AIMeetingNote] wsUrlAIMeetingNote不存在，无法建立连接')
    return false
  }
  try {
    await openMeetingSocket(addressFor(options.baseUrl, options))
    return true
  } catch (error) {
    console.error('[AIMeetingNote] Socket 连接失败:', error)
    try {
      options.onConnectionError?.(error)
    } catch (fault) {
      console.error('[AIMeetingNote] Socket 连接诊断回调失败:', fault)
    }
    return false
  }
}

function addressFor(baseUrl: string, options: MeetingSocketOptions): string {
  const url = new URL(baseUrl)
  const parameters = url.searchParams
  const { token, docLocalId: localId, cardId, userId, orgId } = options
  for (const [name, value] of Object.entries({ token, localId, cardId, userId, orgId }))
    parameters.set(name, value ?? '')
  const { lang, targetType, targetId } = options
  for (const [name, value] of Object.entries({ lang, targetType, targetId }))
    if (value) parameters.set(name, value)
  if (options.recordingDraft) {
    for (const name of ['standalone', 'targetType', 'title']) parameters.delete(name)
    parameters.set('recordingDraft', '1')
    if (options.title) parameters.set('title', options.title)
  } else {
    parameters.delete('recordingDraft')
    if (options.standalone) parameters.set('standalone', '1')
  }
  return url.href
}

/** Opens a socket in place of the current one. Rejects with its error event. */
function openMeetingSocket(url: string): Promise<WebSocket> {
  if (opening && url === address && socket?.readyState === WebSocket.CONNECTING) return opening
  dropMeetingSocket()
  const created = new WebSocket(url)
  created.binaryType = 'arraybuffer'
  socket = created
  address = url
  generation++
  opening = new Promise((opened, failed) => {
    created.onopen = () => {
      const shown = withoutTokens(url).replaceAll('&', '\n&')
      console.log(`[MeetingSocket] 连接已建立，建联 URL（token 已脱敏）:\n${shown}`)
      opened(created)
    }
    created.onerror = event => {
      console.error('[MeetingSocket] 连接错误:', event)
      failed(event)
    }
    created.onclose = event => {
      console.log(`[MeetingSocket][ws.onclose] code=${event.code} reason=${event.reason}`)
      failed(event)
      for (const listener of [...closeListeners]) listener(event)
    }
    giveUp = failed
  })
  // Whoever waits for it hears of the failure; nobody has to wait.
  opening.catch(() => {})
  created.onmessage = ({ data }) => {
    if (typeof data === 'string') receive(data)
  }
  return opening
}

/** Ends the wait for a socket that was dropped before it opened. */
let giveUp: (reason: unknown) => void = () => {}

function receive(text: string) {
  try {
    const message = asTranscriptMessage(JSON.parse(text))
    if (!message) throw new TypeError('No message')
    console.log('[MeetingSocket] 接收消息', message)
    for (const listener of [...messageListeners]) {
      try {
        listener(message.code, message)
      } catch (error) {
        console.error('[MeetingSocket] 消息码监听者抛错（已隔离，不影响后续分发与断连）', error)
      }
    }
    if (isInterim(message) || isSentence(message))
      for (const listener of [...transcriptListeners]) listener(message)
    else if (message.code === TranscriptMessageCode.SPEAKER_IDENTIFIED)
      for (const listener of [...speakerListeners]) listener(message)
    else if (message.code >= 400) console.error('[MeetingSocket] 服务端错误:', message.code, message.message)
  } catch (error) {
    console.error('[MeetingSocket] 消息解析失败:', error)
  }
}

/**
 * Sends one frame of 16-bit samples. Answers false when it was dropped: without an open socket, and where the network
 * is so slow that too much is waiting already.
 */
export function sendPcmFrame(frame: ArrayBuffer): boolean {
  if (isMeetingSocketOpen() && held) {
    held.push(frame.slice(0))
    heldBytes += frame.byteLength
    if (heldBytes > SETTINGS.mostHeld) {
      console.warn('[MeetingSocket] 等待语言确认超过暂存上限，恢复音频上行')
      releaseAudioUplink()
    }
    return true
  }
  if (isMeetingSocketOpen() && socket!.bufferedAmount + frame.byteLength <= SETTINGS.mostHeld) {
    socket!.send(frame)
    sentFrames++
    if (isLogged(sentFrames))
      console.debug(`[MeetingSocket][pcm-relay] sendPcmFrame #${sentFrames}, bytes=${frame.byteLength}`)
    return true
  }
  droppedFrames++
  if (isLogged(droppedFrames))
    console.warn(
      `[MeetingSocket][pcm-relay] sendPcmFrame dropped (#${droppedFrames}), socket=${socket?.readyState ?? null}`,
    )
  return false
}

const isLogged = (count: number) => count === 1 || count % 50 === 0

/** Audio that was taken over by `sendPcmFrame` and has not left yet, in bytes. */
export const unsentAudioBytes = (): number => heldBytes + (socket?.bufferedAmount ?? 0)

/** Asks for another language. Answers false when no socket is open. */
export function sendLanguageChange(lang: string, languageSeq: number): boolean {
  if (!isMeetingSocketOpen()) return false
  socket!.send(JSON.stringify({ type: 'changeLanguage', lang, languageSeq }))
  return true
}

/** Lets audio wait, so that nothing is written down in the old language. */
export function holdAudioUplink(): void {
  held ??= []
}

/** Sends what waited, in order, and all that follows. */
export function releaseAudioUplink(): void {
  const frames = held ?? []
  held = null
  heldBytes = 0
  if (isMeetingSocketOpen()) for (const frame of frames) socket!.send(frame)
}

/** Closes the socket without telling the close listeners. */
function closeSocketWith(code?: number, reason?: string): void {
  if (socket) {
    socket.onopen = socket.onmessage = socket.onerror = socket.onclose = null
    if (socket.readyState <= WebSocket.OPEN) {
      console.log(`[MeetingSocket][closeSocketWith] ${code ? `code=${code} reason=${reason}` : 'no code'}`)
      if (code) socket.close(code, reason)
      else socket.close()
    }
    socket = null
    address = ''
    opening = null
    giveUp(new Error('The socket was closed'))
  }
  held = null
  heldBytes = 0
}

/** Lets go of the socket, such as before a new one: the recording goes on. */
export function dropMeetingSocket(): void {
  closeSocketWith()
}

/** Ends the recording for the service, which then writes the summary from the live transcript, or waits for the audio. */
export function endMeetingSocket(shouldGenerate = false): void {
  closeSocketWith(1000, shouldGenerate ? 'generate' : 'end')
}
