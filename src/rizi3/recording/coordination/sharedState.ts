import { createEmitter } from '../../../common/createEmitter.ts'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { SETTINGS } from '../settings.ts'
import { holdLock } from '../storage/namedLocks.ts'

/** A value that all tabs of this origin share for as long as one of them is open. */
class SharedStateChannel<Value> {
  private value: Value | null = null
  private readonly changes = createEmitter<Value | null>()
  private readonly channel?: BroadcastChannel

  constructor(key: string) {
    if (typeof BroadcastChannel === 'undefined') return
    this.channel = new BroadcastChannel(`orvik-shared-state:${key}`)
    this.channel.onmessage = ({ data }) => {
      if (data.asks) {
        if (this.value !== null) this.channel!.postMessage({ value: this.value })
      } else this.take(data.value)
    }
    this.channel.postMessage({ asks: true })
  }

  peek = () => this.value

  subscribe = this.changes.subscribe

  publish(value: Value | null) {
    this.channel?.postMessage({ value })
    this.take(value)
  }

  private take(value: Value | null) {
    this.value = value
    this.changes.emit(value)
  }
}

const channels = new Map<string, SharedStateChannel<ClaimRecord>>()

interface ClaimRecord {
  data: string
  ownerId: string
  /** The time of the last heartbeat, in ms. */
  ts: number
}

const aliveLockName = (key: string, ownerId: string) => `orvik-shared-state:${key}:${ownerId}`

/**
 * A slot that one owner among all tabs can hold. It is free again when its owner's heartbeat has stopped and the lock that
 * the owner held is free: a tab in the background may be slow without being gone.
 */
export class SharedStateClaim {
  private readonly channel: SharedStateChannel<ClaimRecord>
  private lastSeen = { ts: 0, at: 0 }
  private isStale = false
  private heartbeat: ReturnType<typeof setInterval> | undefined
  private releaseAliveLock: (() => void) | null = null
  private readonly look: ReturnType<typeof setInterval>
  private readonly endListening: () => void

  constructor(
    private readonly key: string,
    private readonly ownerId: string,
  ) {
    this.channel = getOrAdd(channels, key, () => new SharedStateChannel(key))
    this.endListening = this.channel.subscribe(() => (this.isStale = false))
    this.look = setInterval(() => void this.checkOwner(), SETTINGS.heartbeat.interval)
  }

  /** What the owner of the slot says; null while it is free. */
  get value(): string | null {
    return this.isStale ? null : (this.channel.peek()?.data ?? null)
  }

  get isOwn(): boolean {
    return this.channel.peek()?.ownerId === this.ownerId
  }

  claim(data: string): boolean {
    if (this.value !== null && !this.isOwn) {
      console.warn(`[shared-state claim] key="${this.key}": write rejected (slot owned by another instance)`)
      return false
    }
    const publish = () => this.channel.publish({ data, ownerId: this.ownerId, ts: Date.now() })
    publish()
    clearInterval(this.heartbeat)
    this.heartbeat = setInterval(() => {
      if (this.isOwn) publish()
      else this.endClaim()
    }, SETTINGS.heartbeat.interval)
    if (!this.releaseAliveLock)
      void holdLock(aliveLockName(this.key, this.ownerId)).then(release => {
        if (this.heartbeat) this.releaseAliveLock = release
        else release?.()
      })
    return true
  }

  release() {
    if (!this.isOwn) return
    this.endClaim()
    this.channel.publish(null)
  }

  dispose() {
    this.release()
    clearInterval(this.look)
    this.endListening()
  }

  private endClaim() {
    clearInterval(this.heartbeat)
    this.heartbeat = undefined
    this.releaseAliveLock?.()
    this.releaseAliveLock = null
  }

  private async checkOwner() {
    const record = this.channel.peek()
    if (!record || this.isOwn || this.isStale) return
    const now = Date.now()
    if (record.ts !== this.lastSeen.ts) this.lastSeen = { ts: record.ts, at: now }
    if (now - this.lastSeen.at <= SETTINGS.heartbeat.stale) return
    const name = aliveLockName(this.key, record.ownerId)
    const release = await holdLock(name, { ifAvailable: true }).catch(() => null)
    release?.()
    const current = this.channel.peek()
    if (!release || current?.ts !== record.ts || current.ownerId !== record.ownerId) return
    const { stale } = SETTINGS.heartbeat
    console.warn(
      `[shared-state claim] key="${this.key}": owner "${record.ownerId}" 已消失（超过 ${stale}ms 未续租且未持有存活锁），槽位视为空闲`,
    )
    this.isStale = true
  }
}
