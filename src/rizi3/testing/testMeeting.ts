import { vi } from 'vitest'
import * as Y from 'yjs'
import type { AudioRecorder, RecorderOptions, RecordingStore } from '../recording/audio/recorder.ts'
import { DEFAULT_ATTRIBUTES, type MeetingCardAttributes } from '../recording/block/attributes.ts'
import type { CardBlock } from '../recording/card/cardBlock.ts'
import { MicLossKind, RecordingStatus } from '../recording/status.ts'
import { updateHostProps } from '../shell/config/hostConfiguration.ts'

/** For tests: the transcript service's end of a socket, which opens when the test says so. */
export class TestSocket {
  static readonly CONNECTING = 0
  static readonly OPEN = 1
  static opened: TestSocket[] = []
  /** Whether new sockets open by themselves. */
  static opensAtOnce = true
  readyState = 0
  bufferedAmount = 0
  sent: unknown[] = []
  closedWith: { code?: number; reason?: string } | null = null
  onopen: (() => void) | null = null
  onmessage: ((event: { data: string }) => void) | null = null
  onerror: ((event: unknown) => void) | null = null
  onclose: ((event: { code: number; reason: string; wasClean: boolean }) => void) | null = null

  constructor(readonly url: string) {
    TestSocket.opened.push(this)
    if (TestSocket.opensAtOnce) queueMicrotask(() => this.open())
  }

  static get current(): TestSocket {
    return TestSocket.opened.at(-1)!
  }

  open() {
    this.readyState = 1
    this.onopen?.()
  }

  send(data: unknown) {
    this.sent.push(data)
  }

  say(message: object) {
    this.onmessage?.({ data: JSON.stringify(message) })
  }

  /** The page ends it. */
  close(code?: number, reason?: string) {
    this.readyState = 3
    this.closedWith = { code, reason }
  }

  /** The service or the network ends it. */
  drop(code: number) {
    this.readyState = 3
    this.onclose?.({ code, reason: '', wasClean: false })
  }
}

/** For tests: a microphone that records what the test says. */
export class TestRecorder {
  status: RecordingStatus = RecordingStatus.IDLE
  hasSystemAudio = false
  analyser = null
  duration = 0
  sound: Blob[] = []
  /** Why no recording can start. */
  static failsWith: string | null = null
  private append: ((chunk: Blob) => void) | undefined

  constructor(readonly options: RecorderOptions) {}

  async start(store: RecordingStore | null) {
    await null
    if (TestRecorder.failsWith) {
      this.set(RecordingStatus.ERROR)
      return { ok: false, errorName: TestRecorder.failsWith }
    }
    this.append = store?.beginSegment('audio/webm')
    this.set(RecordingStatus.RECORDING)
    return { ok: true, hasSystemAudio: false }
  }

  /** Records for so many seconds, and sends them to the transcript service. */
  hear(seconds: number) {
    const chunk = new Blob([new Uint8Array(seconds)])
    this.sound.push(chunk)
    this.append?.(chunk)
    this.duration += seconds
    for (let second = 0; second < seconds; second++) this.options.onFrame(new Int16Array(16_000))
  }

  pause = () => this.set(RecordingStatus.PAUSED)

  resume() {
    this.set(RecordingStatus.RECORDING)
    return true
  }

  loseMicrophone() {
    this.options.onMicDisconnect(MicLossKind.DEVICE_LOST)
    this.pause()
  }

  async stop() {
    if (this.status !== RecordingStatus.ERROR) this.set(RecordingStatus.STOPPED)
  }

  getRecordingData = () => this.sound

  private set(status: RecordingStatus) {
    this.status = status
    this.options.onChange()
  }
}

export const asRecorder = (recorder: TestRecorder) => recorder as unknown as AudioRecorder

/** For tests: a card's block in a memo of its own. */
export function testCard(attributes: Partial<MeetingCardAttributes> = {}) {
  let current = { ...DEFAULT_ATTRIBUTES, cardId: 'card', lang: 'en', ...attributes }
  const block: CardBlock = {
    cardId: 'card',
    document: new Y.Doc(),
    attributes: () => current,
    write(change) {
      current = { ...current, ...change }
      return true
    },
    isDeleted: () => false,
    isEditable: () => true,
    deselect() {},
    isOtherCardRecording: () => false,
  }
  return block
}

/** For tests in Node: what a browser with a microphone offers, and a host that knows its user. */
export function openTestBrowser() {
  TestSocket.opened = []
  TestSocket.opensAtOnce = true
  TestRecorder.failsWith = null
  const held = new Set<string>()
  vi.stubGlobal('WebSocket', TestSocket)
  vi.stubGlobal('navigator', {
    onLine: true,
    userAgent: '',
    mediaDevices: { getUserMedia() {}, enumerateDevices: async () => [{ kind: 'audioinput' }] },
    locks: {
      async request(name: string, options: LockOptions, use: (lock: object | null) => unknown) {
        if (options.ifAvailable && held.has(name)) return use(null)
        held.add(name)
        await use({ name })
        held.delete(name)
      },
    },
  })
  vi.stubGlobal('BroadcastChannel', undefined)
  for (const level of ['log', 'debug', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  updateHostProps({
    docLocalId: 'memo',
    accountId: 'account',
    userId: 'anna',
    orgId: 'org',
    token: 'a',
    wsUrlAIMeetingNote: 'ws://service/',
  })
  return { held }
}
