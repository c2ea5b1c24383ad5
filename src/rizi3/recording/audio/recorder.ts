import { SETTINGS } from '../settings.ts'
import { MicLossKind, type RecordingNoticeKind, RecordingStatus } from '../status.ts'
import { AutoPause } from './autoPause.ts'
import {
  buildCaptureGraph,
  type CaptureGraph,
  createAudioContext,
  pcmConverter,
  rms,
} from './captureGraph.ts'
import {
  acquireMicrophone,
  chooseRecorderOptions,
  type MicrophoneRetry,
  nameOf,
  stopTracks,
} from './microphone.ts'
import {
  captureSystemAudio,
  invokeHostSystemAudio,
  isDesktopShell,
  resolveSystemAudioInvoke,
} from './systemAudio.ts'

type RecorderCaptureEvent =
  | MicrophoneRetry
  | { kind: 'system_audio'; phase: 'rebuild'; status: 'captured' }
  | { kind: 'capture_rebuilt'; outcome: 'succeeded' | 'failed'; errorName?: string }

/** Where a recording is kept while it is being made. */
export interface RecordingStore {
  /** Each run of the media recorder is a file of its own. Gives back what takes its chunks. */
  beginSegment(mimeType: string): (chunk: Blob) => void
}

export interface RecorderOptions {
  onChange(): void
  /** 16-bit samples for the transcript service. */
  onFrame(samples: Int16Array<ArrayBuffer>): void
  onSilencePause(kind: RecordingNoticeKind, elapsedSeconds: number): void
  /** The microphone is lost: the recorder is about to pause. */
  onMicDisconnect(kind: MicLossKind): void
  /** Changes with every text; undefined while none can be expected. */
  transcriptProgress(): unknown
  onCaptureEvent?(event: RecorderCaptureEvent): void
}

export interface RecorderStart {
  ok: boolean
  hasSystemAudio?: boolean
  /** Of the error that prevented it. "AbortError" when it was ended meanwhile. */
  errorName?: string
}

/** Several quick ends of the system's sound mean that a player keeps it to itself. */
const QUICK_END = 3000
const MOST_QUICK_ENDS = 3

/** Everything that is open while sound is recorded. It is opened anew when the devices change. */
interface Capture {
  context: AudioContext
  microphone: MediaStream
  system: MediaStream | null
  graph: CaptureGraph
  run: Run
}

interface Run {
  media: MediaRecorder
  chunks: Blob[]
  /** Settles with its last chunk. */
  ended: Promise<unknown>
}

/** Makes one recording of the microphone, on the desktop together with the sound of the computer. */
export class AudioRecorder {
  status: RecordingStatus = RecordingStatus.IDLE
  hasSystemAudio = false
  private capture: Capture | null = null
  /** Settles when the last capture has given all its sound. */
  private closing = Promise.resolve()
  private store: RecordingStore | null = null
  private readonly runs: Run[] = []
  /** Recorded ms up to the last pause, and when the current stretch began. */
  private recorded = 0
  private since: number | null = null
  private autoPause = new AutoPause()
  private autoPauseTimer: ReturnType<typeof setInterval> | undefined
  /** Raised whenever what is being opened is no longer wanted. */
  private generation = 0
  private rebuildTimer: ReturnType<typeof setTimeout> | undefined
  private isRebuilding = false
  private deviceSignature = ''
  private quickEnds = { count: 0, last: Number.NEGATIVE_INFINITY }
  private hasGivenUpSystem = false

  constructor(private readonly options: RecorderOptions) {}

  /** Recorded seconds, pauses left out. */
  get duration(): number {
    return Math.floor((this.recorded + (this.since === null ? 0 : performance.now() - this.since)) / 1000)
  }

  get analyser(): AnalyserNode | null {
    return this.capture?.graph.analyser ?? null
  }

  /** Starts the recording, or goes on with it in a new segment when `resume` can't. */
  async start(store: RecordingStore | null): Promise<RecorderStart> {
    const generation = ++this.generation
    // Its microphone may have gone during a pause.
    void this.close()
    this.store = store
    this.autoPause = new AutoPause()
    this.hasGivenUpSystem = false
    try {
      const capture = await this.open('start', () => generation !== this.generation)
      if (!capture) return { ok: false, errorName: 'AbortError' }
      this.begin(capture)
      return { ok: true, hasSystemAudio: this.hasSystemAudio }
    } catch (error) {
      console.error('[useAudioRecorder]', error)
      const isPaused = this.status === RecordingStatus.PAUSED
      if (generation === this.generation && !isPaused) this.setStatus(RecordingStatus.ERROR)
      return { ok: false, errorName: nameOf(error) }
    }
  }

  pause() {
    if (this.status !== RecordingStatus.RECORDING) return
    // There is none while it is being rebuilt, which the new status ends.
    if (this.capture?.run.media.state === 'recording') this.capture.run.media.pause()
    void this.capture?.context.suspend()
    this.setStatus(RecordingStatus.PAUSED)
  }

  /** Goes on after a pause. Answers false when there is nothing left to go on with: then `start` opens a new segment. */
  resume(): boolean {
    if (this.status !== RecordingStatus.PAUSED) return false
    const { capture } = this
    // A mix goes on without its microphone.
    const isThere = capture?.microphone.getTracks().every(({ readyState }) => readyState === 'live')
    if (capture?.run.media.state !== 'paused' || !isThere) return false
    capture.run.media.resume()
    // A stop may come first.
    capture.context.resume().catch(() => {})
    this.autoPause = new AutoPause()
    this.setStatus(RecordingStatus.RECORDING)
    return true
  }

  /** Ends the recording. Settles when its last sound has been handed to the store. */
  async stop(): Promise<void> {
    this.generation++
    const wasUnderWay = this.status === RecordingStatus.RECORDING || this.status === RecordingStatus.PAUSED
    if (wasUnderWay) this.setStatus(RecordingStatus.STOPPED)
    await this.close()
  }

  /** The recording as files, one for each run, in their order. */
  getRecordingData(): Blob[] {
    return this.runs.flatMap(({ media, chunks }) => {
      const sound = new Blob(chunks, { type: media.mimeType || 'audio/webm' })
      return sound.size ? [sound] : []
    })
  }

  private setStatus(status: RecordingStatus) {
    const isRecording = status === RecordingStatus.RECORDING
    if (this.since !== null) this.recorded += performance.now() - this.since
    this.since = isRecording ? performance.now() : null
    clearInterval(this.autoPauseTimer)
    if (isRecording) this.autoPauseTimer = setInterval(this.checkAutoPause, SETTINGS.autoPauseCheck)
    this.status = status
    this.options.onChange()
  }

  private checkAutoPause = () => {
    const reason = this.autoPause.check(this.options.transcriptProgress())
    if (!reason) return
    clearInterval(this.autoPauseTimer)
    this.options.onSilencePause(reason.kind, reason.seconds)
  }

  /** Opens the devices and builds the graph. Null, with everything closed again, when it is no longer wanted. */
  private async open(phase: string, isCancelled: () => boolean): Promise<Capture | null> {
    const opened: { microphone?: MediaStream; system?: MediaStream | null; context?: AudioContext } = {}
    const release = () => {
      stopTracks(opened.microphone)
      stopTracks(opened.system)
      void opened.context?.close()
      return null
    }
    try {
      const { onCaptureEvent: report } = this.options
      const microphone = await acquireMicrophone(phase, isCancelled, report)
      opened.microphone = microphone
      if (isCancelled()) return release()
      const wantsSystem = isDesktopShell() && !this.hasGivenUpSystem
      const invoke = resolveSystemAudioInvoke(undefined) ?? invokeHostSystemAudio
      const system = wantsSystem ? await captureSystemAudio({ invoke }) : null
      opened.system = system
      if (isCancelled()) return release()
      const context = await createAudioContext()
      opened.context = context
      if (isCancelled()) return release()
      const toPcm = pcmConverter(context.sampleRate)
      const graph = buildCaptureGraph(context, microphone, system, samples => {
        if (this.status !== RecordingStatus.RECORDING) return
        this.autoPause.hear({
          frame: rms(samples),
          microphone: graph.microphoneLevel(),
          system: graph.systemLevel(),
          duration: (samples.length / context.sampleRate) * 1000,
        })
        this.options.onFrame(toPcm(samples))
      })
      this.followTracks(microphone, system)
      return { context, microphone, system, graph, run: this.startRun(graph.recordStream) }
    } catch (error) {
      release()
      throw error
    }
  }

  private begin(capture: Capture) {
    this.capture = capture
    this.hasSystemAudio = capture.system !== null
    if (this.status !== RecordingStatus.RECORDING) this.setStatus(RecordingStatus.RECORDING)
    else this.options.onChange()
    navigator.mediaDevices.addEventListener('devicechange', this.handleDeviceChange)
    // The devices may have changed while these were opened.
    void this.handleDeviceChange()
  }

  private startRun(stream: MediaStream): Run {
    const media = new MediaRecorder(stream, chooseRecorderOptions(stream))
    const chunks: Blob[] = []
    const { store } = this
    let append: ((chunk: Blob) => void) | undefined
    media.ondataavailable = ({ data }) => {
      if (!data.size) return
      chunks.push(data)
      // Only now the browser has chosen the type.
      append ??= store?.beginSegment(media.mimeType)
      append?.(data)
    }
    const ended = new Promise(resolve => {
      media.onstop = resolve
    })
    media.start(SETTINGS.timeSlice)
    const run = { media, chunks, ended }
    this.runs.push(run)
    return run
  }

  /** Ends the current run and closes the devices. */
  private close(): Promise<void> {
    clearTimeout(this.rebuildTimer)
    navigator.mediaDevices?.removeEventListener('devicechange', this.handleDeviceChange)
    if (this.capture) this.closing = closeCapture(this.capture)
    this.capture = null
    return this.closing
  }

  private followTracks(microphone: MediaStream, system: MediaStream | null) {
    for (const track of microphone.getTracks()) {
      const isCurrent = () => this.capture?.microphone === microphone
      track.onmute = () => isCurrent() && this.handleMicLoss(MicLossKind.INTERRUPTED)
      track.onended = () => isCurrent() && this.handleMicLoss(MicLossKind.DEVICE_LOST)
    }
    for (const track of system?.getTracks() ?? [])
      track.onended = () => this.capture?.system === system && this.handleSystemEnd()
  }

  /** The sound up to here is kept; a new segment begins when the user goes on. */
  private handleMicLoss(kind: MicLossKind) {
    if (this.status !== RecordingStatus.RECORDING || this.isRebuilding) return
    if (kind === MicLossKind.DEVICE_LOST && isDesktopShell()) return this.rebuildSoon(800)
    this.options.onMicDisconnect(kind)
    this.setStatus(RecordingStatus.PAUSED)
    void this.close()
  }

  private handleDeviceChange = async () => {
    try {
      const devices = await navigator.mediaDevices.enumerateDevices()
      const hasMicrophone = devices.some(({ kind }) => kind === 'audioinput')
      console.log('[useAudioRecorder] devicechange, 麦克风可用:', hasMicrophone)
      if (!hasMicrophone) return this.handleMicLoss(MicLossKind.DEVICE_LOST)
      const before = this.deviceSignature
      this.deviceSignature = defaultDeviceSignature(devices)
      const isChanged = before && before !== this.deviceSignature
      if (!isChanged || !isDesktopShell() || this.status !== RecordingStatus.RECORDING) return
      console.log('[useAudioRecorder] 默认音频设备变化，准备重建:', before, '→', this.deviceSignature)
      this.rebuildSoon(800)
    } catch (error) {
      console.warn('[useAudioRecorder] enumerateDevices 失败', error)
    }
  }

  private handleSystemEnd() {
    console.log('[useAudioRecorder] 系统音频流结束，尝试重新捕获')
    if (this.status !== RecordingStatus.RECORDING || this.isRebuilding) return
    const now = performance.now()
    const isQuick = now - this.quickEnds.last < QUICK_END
    this.quickEnds = { count: isQuick ? this.quickEnds.count + 1 : 0, last: now }
    if (this.quickEnds.count >= MOST_QUICK_ENDS) {
      console.warn('[useAudioRecorder] 系统音轨频繁中断，放弃自动重捕（可能播放器独占音频），保持仅麦克风')
      this.hasGivenUpSystem = true
      return
    }
    this.rebuildSoon(500)
  }

  private rebuildSoon(delay: number) {
    clearTimeout(this.rebuildTimer)
    this.rebuildTimer = setTimeout(() => void this.rebuildCapture(), delay)
  }

  /** Goes on with the devices that are there now. The recording stays one; only its file ends and a new one begins. */
  private async rebuildCapture() {
    if (this.status !== RecordingStatus.RECORDING || this.isRebuilding) return
    console.log('[useAudioRecorder] 设备切换，重建采集')
    const generation = ++this.generation
    const isCancelled = () => generation !== this.generation || this.status !== RecordingStatus.RECORDING
    this.isRebuilding = true
    try {
      await this.close()
      const capture = isCancelled() ? null : await this.open('rebuild', isCancelled)
      if (!capture) return
      this.begin(capture)
      if (capture.system)
        this.options.onCaptureEvent?.({ kind: 'system_audio', phase: 'rebuild', status: 'captured' })
      console.log('[useAudioRecorder] 设备切换重建完成')
      this.options.onCaptureEvent?.({ kind: 'capture_rebuilt', outcome: 'succeeded' })
    } catch (error) {
      console.warn('[useAudioRecorder] 设备切换重建失败', error)
      this.options.onCaptureEvent?.({ kind: 'capture_rebuilt', outcome: 'failed', errorName: nameOf(error) })
      if (isCancelled()) return
      this.options.onMicDisconnect(MicLossKind.DEVICE_LOST)
      this.setStatus(RecordingStatus.PAUSED)
    } finally {
      this.isRebuilding = false
    }
  }
}

async function closeCapture({ run, graph, microphone, system, context }: Capture) {
  if (run.media.state !== 'inactive') run.media.stop()
  // The last chunk comes with the stop event, which a broken device may never send.
  await Promise.race([run.ended, new Promise(resolve => setTimeout(resolve, SETTINGS.lastChunkWait))])
  graph.close()
  stopTracks(microphone)
  stopTracks(system)
  await context.close().catch(() => {})
}

/** Names the default microphone and loudspeaker, to notice when another one takes their place. */
function defaultDeviceSignature(devices: readonly MediaDeviceInfo[]): string {
  const nameOfDefault = (kind: MediaDeviceKind) => {
    const device = devices.find(each => each.kind === kind && each.deviceId === 'default')
    return device?.groupId || device?.deviceId || ''
  }
  return `in:${nameOfDefault('audioinput')}|out:${nameOfDefault('audiooutput')}`
}
