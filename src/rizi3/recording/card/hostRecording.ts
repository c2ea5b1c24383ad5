import { isUnderWay, RecordingStatus } from '../status.ts'

/** A recording that the host makes. The card tells the host what the user wants, and shows how it stands. */
export class HostRecording {
  status: RecordingStatus = RecordingStatus.IDLE
  readonly analyser = null
  private recorded = 0
  private since: number | null = null

  constructor(private readonly changed: () => void) {}

  get duration(): number {
    return Math.floor((this.recorded + (this.since === null ? 0 : Date.now() - this.since)) / 1000)
  }

  start() {
    this.set(RecordingStatus.RECORDING)
  }

  /** Goes on with a recording that the host has kept up while this page was away. */
  adopt(status: RecordingStatus, startedAt: number | null) {
    this.recorded = startedAt ? Date.now() - startedAt : 0
    this.set(status)
  }

  pause() {
    if (this.status === RecordingStatus.RECORDING) this.set(RecordingStatus.PAUSED)
  }

  resume() {
    if (this.status === RecordingStatus.PAUSED) this.set(RecordingStatus.RECORDING)
  }

  async end() {
    if (isUnderWay(this.status)) this.set(RecordingStatus.STOPPED)
  }

  private set(status: RecordingStatus) {
    if (this.since !== null) this.recorded += Date.now() - this.since
    this.since = status === RecordingStatus.RECORDING ? Date.now() : null
    this.status = status
    this.changed()
  }
}
