import { sharedWindow } from './hostWindow.ts'

interface DesktopUpdateState {
  status: 'idle' | 'available' | 'downloading' | 'downloaded' | 'failed'
  /** What the shell said of the update. */
  info?: unknown
  error?: string
  /** The editor that drives the updates. */
  ownerId?: string
  updatedAt?: number
  /** The editor that has opened the dialog. */
  modalOwnerId?: string
  modalOwnerAt?: number
}

/** What the editors of one desktop window share. */
interface Shared {
  state: DesktopUpdateState
  stores: Set<Pick<DesktopUpdateStore, 'emit'>>
}

declare global {
  interface Window {
    __memoDesktopUpdateShared?: Shared
  }
}

const DEFAULTS: DesktopUpdateState = { status: 'idle' }

function sharedState(): Shared {
  const target = sharedWindow()
  const fresh = { state: { ...DEFAULTS }, stores: new Set<DesktopUpdateStore>() }
  try {
    target.__memoDesktopUpdateShared ??= fresh
    return target.__memoDesktopUpdateShared
  } catch {
    return fresh
  }
}

const isWithin = (time: number | undefined, ms: number) => time !== undefined && Date.now() - time <= ms

/** One editor's access to the state of updates, which all editors of a desktop window share. */
export class DesktopUpdateStore {
  readonly id = `${Date.now()}_${Math.random().toString(36).slice(2, 9)}`
  private readonly shared = sharedState()
  private readonly listeners = new Set<(state: DesktopUpdateState) => void>()

  constructor() {
    this.shared.stores.add(this)
  }

  read(): DesktopUpdateState {
    return this.shared.state
  }

  write(patch: Partial<DesktopUpdateState>): DesktopUpdateState {
    return this.replace({ ...this.read(), ...patch, updatedAt: Date.now() })
  }

  reset(): void {
    this.replace({ ...DEFAULTS })
  }

  /** Tells the state now and whenever it changes, until the returned function is called. */
  subscribe(listener: (state: DesktopUpdateState) => void): () => void {
    this.listeners.add(listener)
    this.tell(listener, this.read())
    return () => void this.listeners.delete(listener)
  }

  emit(state: DesktopUpdateState): void {
    for (const listener of [...this.listeners]) this.tell(listener, state)
  }

  /** The owner keeps its part for as long as somebody writes the state within the given time. */
  tryAcquireOwner(ttlMs = 30_000): boolean {
    const { ownerId, updatedAt } = this.read()
    if (ownerId && ownerId !== this.id && isWithin(updatedAt, ttlMs)) return false
    return this.write({ ownerId: this.id }).ownerId === this.id
  }

  releaseOwner(): void {
    if (this.read().ownerId === this.id) this.write({ ownerId: undefined })
  }

  tryAcquireModalOwner(ttlMs = 60_000): boolean {
    const { modalOwnerId, modalOwnerAt } = this.read()
    if (modalOwnerId && isWithin(modalOwnerAt, ttlMs)) return modalOwnerId === this.id
    return this.write({ modalOwnerId: this.id, modalOwnerAt: Date.now() }).modalOwnerId === this.id
  }

  isModalOwnedBySelf(): boolean {
    return this.read().modalOwnerId === this.id
  }

  releaseModalOwner(): void {
    if (this.isModalOwnedBySelf()) this.write({ modalOwnerId: undefined, modalOwnerAt: undefined })
  }

  /** The page is closing: the others go on without it. */
  dispose(): void {
    this.listeners.clear()
    this.shared.stores.delete(this)
  }

  private replace(state: DesktopUpdateState): DesktopUpdateState {
    this.shared.state = state
    for (const store of [...this.shared.stores]) store.emit(state)
    return state
  }

  private tell(listener: (state: DesktopUpdateState) => void, state: DesktopUpdateState): void {
    try {
      listener(state)
    } catch (error) {
      console.warn('[desktop-update-store] listener failed', error)
    }
  }
}
