import type { HocuspocusProvider } from '@hocuspocus/provider'
import * as Y from 'yjs'
import { createEmitter } from '../../../common/createEmitter.ts'
import { randomId } from '../../../common/randomId.ts'
import { throttle } from '../../../common/throttle.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { type ConnectionState, useEditorStore } from '../../shell/editorStore.ts'
import { translate } from '../../shell/i18n.ts'
import { showHostToast } from '../../shell/services/hostToast.ts'
import { subscribeHostTokenPush } from '../../shell/services/tokenRefresh.ts'
import { getStoredToken, resetStoredToken } from '../../shell/services/tokens.ts'
import { type ConnectionConfig, socketAddress, withQuery } from './connectionConfig.ts'
import { type ConnectionTrouble, reportWsException, reportWsMessage } from './connectionReports.ts'
import { type MemoNotification, parseNotification, shouldHandleCommentPush } from './memoNotification.ts'
import { followPageLife } from './pageLife.ts'
import { mergePublishedRecordingSnapshot } from './publishedRecording.ts'
import { createSyncClient, isOnline } from './syncClient.ts'
import { TokenRecovery } from './tokenRecovery.ts'
import { type ConnectionSnapshot, deriveWsStatus, type WsStatusReport } from './wsStatus.ts'

/** What happens to the connection of a memo. `localId` is empty when none was open. */
export type ConnectionEvent = { localId: string } & (
  | { type: 'document:attached'; yDoc: Y.Doc; provider: HocuspocusProvider }
  /** How many local updates the server has not acknowledged. */
  | { type: 'unsyncedChanges'; number: number }
  | { type: 'beforeDestroy' }
  | { type: 'detached'; yDoc: Y.Doc | null }
)

const NOTHING: ConnectionState = { isConnected: false, isConnecting: false, isSynced: null, error: null }
/** `error` of the state once the host has no token that the server takes. */
export const LOG_IN_AGAIN = 'Token refresh failed, please log in again'

export const ACCESS_REVOKED = 'memo-access-revoked'

/** How long a page waits before it tries again with a server that refused all tokens, in ms. Each time it waits twice as long. */
const LOGIN_PAUSE = { first: 10_000, most: 300_000 }

/** Keeps the page's one connection to the collaboration server, and tells how it stands. */
export class WebSocketConnectionManager {
  private provider: HocuspocusProvider | null = null
  private yDoc: Y.Doc | null = null
  private currentConfig: ConnectionConfig | null = null
  private currentState: ConnectionState = NOTHING
  /** A deferred connection waits for the published state of a meeting. */
  private publication: 'not needed' | 'awaited' | 'published' = 'not needed'
  private sentToken = ''
  private authRecoveryNeeded = false
  private readonly recovery = new TokenRecovery()
  private hostTokenPushSubscribed = false
  private stopFollowingPage = () => {}
  private loginTimer: ReturnType<typeof setTimeout> | undefined
  private loginPause = LOGIN_PAUSE.first

  /** The same for every connection of the page. */
  private readonly clientId = randomId()
  private readonly subscribers = createEmitter<ConnectionEvent>()
  private readonly stateCallbacks = createEmitter<ConnectionState>()
  private readonly errorCallbacks = createEmitter<unknown>()
  private readonly notificationCallbacks = createEmitter<MemoNotification>()
  /** Renewing a connection ends the old one first. The host hears how that turned out, not of a loss. */
  private readonly notifyHostWsStatus = throttle(() => queueMicrotask(() => this.emitWsStatusNow()), 300)

  /** Ends the connection that is open and opens one: for another document, or for the same one anew. */
  createConnection(config: ConnectionConfig, yDoc = new Y.Doc(), deferred = false): HocuspocusProvider {
    this.ensureHostTokenPushSubscribed()
    if (config.name !== this.currentConfig?.name) this.recovery.reset()
    this.destroy(config.token)
    this.currentConfig = config
    this.yDoc = yDoc
    this.publication = deferred ? 'awaited' : 'not needed'
    console.log('[WebSocketConnectionManager] connect', config.parameters)

    const provider = createSyncClient({
      address: socketAddress(config, this.clientId),
      name: config.name,
      yDoc,
      token: () => {
        this.sentToken = getStoredToken() ?? config.token
        return this.sentToken
      },
      deferred,
    })
    this.provider = provider
    this.updateState({ ...NOTHING, isConnecting: !deferred })
    this.setupEventListeners(provider)
    this.stopFollowingPage = followPageLife({
      wakeUp: () => this.wakeUp(),
      putAway: () => this.putAway(),
      broughtBack: () => this.bringBack(),
    })
    this.subscribers.emit({ type: 'document:attached', localId: config.name, yDoc, provider })
    return provider
  }

  /** Ends the connection and forgets the stored token, unless the next connection uses that one. */
  destroy(nextToken?: string) {
    const localId = this.currentConfig?.name ?? ''
    this.subscribers.emit({ type: 'beforeDestroy', localId })
    const { yDoc } = this
    this.provider?.destroy()
    this.provider = null
    this.stopFollowingPage()
    clearTimeout(this.loginTimer)
    this.yDoc = null
    this.currentConfig = null
    this.authRecoveryNeeded = false
    if (getStoredToken() !== nextToken) resetStoredToken()
    this.updateState(NOTHING)
    this.subscribers.emit({ type: 'detached', localId, yDoc })
  }

  /** Merges the published state of a meeting into the memo that waits for it, and lets that connect. */
  connectPublishedMeeting(
    localId: string,
    stateBase64: string,
    fromType: number | undefined,
    notes: unknown,
  ) {
    const { provider, yDoc, currentConfig: config } = this
    if (!provider || !yDoc || !config || config.name !== localId) return
    if (this.publication !== 'awaited' || useEditorStore.getState().compatBlocked) return
    try {
      mergePublishedRecordingSnapshot(yDoc, stateBase64, notes)
    } catch (error) {
      this.reportException('ws-recording-publication-snapshot-failed', error)
      return
    }
    config.parameters = { ...config.parameters, fromType }
    const socket = provider.configuration.websocketProvider
    socket.setConfiguration({
      url: withQuery(socket.configuration.url, { fromType: fromType ? String(fromType) : null }),
    })
    this.publication = 'published'
    provider.attach()
    this.updateState({ isConnecting: true })
    void provider.connect()
  }

  subscribe(subscriber: (event: ConnectionEvent) => void): () => void {
    return this.subscribers.subscribe(event => {
      try {
        subscriber(event)
      } catch (error) {
        console.warn('[ws] subscriber error', error)
      }
    })
  }

  onStateChange(callback: (state: ConnectionState) => void): () => void {
    callback(this.currentState)
    return this.stateCallbacks.subscribe(callback)
  }

  onError(callback: (error: unknown) => void): () => void {
    return this.errorCallbacks.subscribe(callback)
  }

  /** Hands over what the server tells everybody in the open memo, such as a new comment; not what this device caused. */
  onNotification(callback: (notification: MemoNotification) => void): () => void {
    return this.notificationCallbacks.subscribe(callback)
  }

  private setupEventListeners(provider: HocuspocusProvider) {
    provider.on('status', ({ status }: { status: string }) => {
      if (status === 'connecting') this.updateState({ isConnecting: true })
      if (status === 'disconnected')
        this.updateState({ isConnected: false, isConnecting: false, isSynced: false })
    })
    provider.on('authenticated', () => {
      this.recovery.reset()
      this.loginPause = LOGIN_PAUSE.first
      this.authRecoveryNeeded = false
      // It holds until the server says otherwise, also while the next connection is being made.
      useEditorStore.setState({ permissionReadOnly: provider.authorizedScope === 'readonly' })
      this.updateState({ isConnected: true, isConnecting: false, error: null })
    })
    provider.on('synced', () => this.updateState({ isSynced: true }))
    provider.on('authenticationFailed', () => void this.handleAuthError())
    provider.on('unsyncedChanges', ({ number }: { number: number }) => {
      this.subscribers.emit({ type: 'unsyncedChanges', localId: this.currentConfig?.name ?? '', number })
    })
    provider.on('stateless', ({ payload }: { payload: string }) => this.receiveNotification(payload))
    provider.on('close', ({ event }: { event: { reason?: string } }) => this.handleClose(provider, event))
    provider.configuration.websocketProvider.on('maxAttemptsFailed', ({ error }: { error: unknown }) => {
      this.updateState({ isConnecting: false, error: 'Connection failed' })
      this.reportException('ws-reconnect-failed', error)
      this.errorCallbacks.emit(error)
    })
  }

  private handleClose(provider: HocuspocusProvider, { reason }: { reason?: string }) {
    if (reason === ACCESS_REVOKED) {
      provider.disconnect()
      useEditorStore.setState({ permissionReadOnly: true, loading: false })
      this.updateState({ isConnected: false, isConnecting: false, error: ACCESS_REVOKED })
      showHostToast(translate('memo.access.ended'))
    } else if (isOnline(provider)) {
      // The server ended this memo and left the socket open, on which nobody would log in again.
      provider.configuration.websocketProvider.webSocket?.close()
    }
  }

  private receiveNotification(text: string) {
    const notification = parseNotification(text)
    if (!notification || !shouldHandleCommentPush(notification, this.currentConfig?.name)) return
    this.notificationCallbacks.emit(notification)
  }

  private ensureHostTokenPushSubscribed() {
    if (this.hostTokenPushSubscribed) return
    this.hostTokenPushSubscribed = true
    subscribeHostTokenPush(token => {
      if (!this.currentConfig) console.log('[WebSocketConnectionManager] token pushed without a connection')
      else if (token === this.currentConfig.token)
        console.log('[WebSocketConnectionManager] pushed token is in use')
      else this.reconnectOrWarn(token)
    })
  }

  /** Takes over the token of a new host configuration. It connects again only when the last token was refused. */
  syncHostToken(token: string, localId: string) {
    const config = this.currentConfig
    if (!token || !localId || config?.name !== localId || config.token === token) return
    config.token = token
    // An older token that was stored meanwhile would go before it.
    if (getStoredToken() !== token) resetStoredToken()
    if (this.authRecoveryNeeded) this.reconnectOrWarn(token)
  }

  private reconnectOrWarn(token: string) {
    this.reconnectWithNewToken(token).catch(error =>
      console.warn('[WebSocketConnectionManager] reconnect with a new token failed', error),
    )
  }

  /** Rebuilds the connection with another token, over the same document. */
  async reconnectWithNewToken(token: string) {
    if (useEditorStore.getState().compatBlocked) {
      console.warn('[WebSocketConnectionManager] no reconnect: the memo holds content of a newer build')
      return
    }
    try {
      const { currentConfig: config, yDoc } = this
      if (!config) throw new Error('Cannot reconnect: missing connection config')
      if (this.publication === 'awaited') config.token = token
      else this.createConnection({ ...config, token }, yDoc ?? undefined)
    } catch (error) {
      this.reportException('ws-reconnect-failed', error)
      throw error
    }
  }

  /** Connects with another token after the server refused one. After a few refusals in a row it gives up. */
  async handleAuthError() {
    if (!this.currentConfig) return
    const { name, token: configured } = this.currentConfig
    this.authRecoveryNeeded = true
    const token = await this.recovery.replace(this.sentToken, name)
    // Another memo was opened or another token came meanwhile.
    if (this.currentConfig?.name !== name || this.currentConfig.token !== configured) return
    if (token) return this.reconnectOrWarn(token)

    this.provider?.disconnect()
    this.updateState({ isConnected: false, isConnecting: false, error: LOG_IN_AGAIN })
    reportWsMessage(
      { kind: 'ws-auth-failed', localId: name },
      'WS authentication failed: still cannot connect after token refresh, please log in again',
    )
    // The login may only have been out of reach, and people write on.
    this.loginTimer = setTimeout(() => this.wakeUp(), this.loginPause)
    this.loginPause = Math.min(this.loginPause * 2, LOGIN_PAUSE.most)
  }

  private reconnect() {
    const { provider } = this
    if (provider && this.mayReconnect() && !isOnline(provider)) void provider.connect()
  }

  private mayReconnect(): boolean {
    return (
      this.publication !== 'awaited' &&
      !useEditorStore.getState().compatBlocked &&
      this.currentState.error !== ACCESS_REVOKED
    )
  }

  /** Whoever comes back may have logged in again meanwhile. */
  private wakeUp() {
    clearTimeout(this.loginTimer)
    this.recovery.reset()
    this.reconnect()
  }

  /** An open socket would keep the browser from bringing the page back as it is. */
  private putAway() {
    this.provider?.destroy()
    this.provider = null
  }

  private bringBack() {
    const { currentConfig: config, yDoc } = this
    if (!config || !yDoc || useEditorStore.getState().compatBlocked) return
    this.createConnection(config, yDoc, this.publication === 'awaited')
  }

  private updateState(change: Partial<ConnectionState>) {
    this.currentState = { ...this.currentState, ...change }
    this.stateCallbacks.emit(this.currentState)
    this.notifyHostWsStatus()
  }

  private emitWsStatusNow() {
    hostBus.emit('editor.ws.status', this.buildWsStatusPayload())
  }

  buildWsStatusPayload(): WsStatusReport {
    const snapshot = this.getStateSnapshot()
    const { localId, isSynced, error } = snapshot
    return { status: deriveWsStatus(snapshot), localId, isSynced, error }
  }

  getStateSnapshot(): ConnectionSnapshot {
    return {
      ...this.currentState,
      localId: this.currentConfig?.name,
      status: this.provider?.configuration.websocketProvider.status,
    }
  }

  getState(): ConnectionState {
    return { ...this.currentState }
  }

  getProvider(): HocuspocusProvider | null {
    return this.provider
  }

  getYDoc(): Y.Doc | null {
    return this.yDoc
  }

  private reportException(kind: ConnectionTrouble, error: unknown) {
    reportWsException({ kind, localId: this.currentConfig?.name ?? '' }, error)
  }
}

/** The page's only one. */
export const connectionManager = new WebSocketConnectionManager()
