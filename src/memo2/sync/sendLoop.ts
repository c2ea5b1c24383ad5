import type { SaveRequest } from './messages.ts'

const MOST_SENDS = 3
const RETRY_DELAY = 1000

/** Sends one change until the server has it: three times, a second apart, and again when there is new hope. */
export class SendLoop {
  /** The last change that was sent, or is being sent. */
  attempt?: SaveRequest
  private retryFlag = false
  private sends = 0
  private retryTimer?: ReturnType<typeof setTimeout>

  constructor(private readonly send: (request: SaveRequest) => void) {}

  start(attempt: SaveRequest): void {
    this.attempt = attempt
    this.retryFlag = true
    this.retryMemoSave(0)
  }

  /** Sends a change a single time. Others wait for an occasion to `resume`. */
  sendOnce(attempt: SaveRequest): void {
    this.start(attempt)
    this.rest()
  }

  /** Tries again when a change is still not acknowledged and no further try is planned. */
  resume(): void {
    if (this.retryTimer === undefined || this.sends === MOST_SENDS) this.retryMemoSave(0)
  }

  stop(): void {
    this.retryFlag = false
    this.rest()
  }

  private rest() {
    clearTimeout(this.retryTimer)
    this.retryTimer = undefined
  }

  private retryMemoSave(count: number) {
    this.rest()
    if (!this.retryFlag || !this.attempt) return
    if (count >= MOST_SENDS) {
      console.log(`已达到最大重试次数（${MOST_SENDS}次），停止重试`)
      return
    }
    this.sends = count + 1
    this.retryTimer = setTimeout(() => this.retryMemoSave(this.sends), RETRY_DELAY)
    this.send(this.attempt)
    this.attempt = { ...this.attempt, userChange: { ...this.attempt.userChange, retry: true } }
  }
}
