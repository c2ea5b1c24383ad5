import { setupNativeHandler } from '../bus/appAdapter.ts'
import { hostBus } from '../bus/hostBus.ts'
import {
  getContainer,
  getSubAppName,
  listenInContainer,
  scopedEvent,
  withContainerBus,
} from '../container.ts'
import { Platform } from '../platform.ts'
import { reportTelemetry } from '../services/telemetry.ts'
import { readDevUrlHostProps } from './devUrlHostProps.ts'
import { type DiffInput, validateDiffInput } from './diffInput.ts'
import { forgetHostProps, getHostProps, subscribeHostProps, updateHostProps } from './hostConfiguration.ts'
import type { HostProps } from './hostProps.ts'

type RawProps = Record<string, unknown>

declare module '../bus/hostEvents.ts' {
  interface ToHost {
    /** The editor listens: the container may send its events. */
    'subapp:ready': { gridOfflineProtocol?: 1 }
  }
  interface ToPage {
    /** The host configuration, from the native app. */
    'editor.config': Partial<HostProps>
    /** Two versions to compare, from the native app. */
    'diff.show': DiffInput
  }
}

/** What the database tables do when the host or its configuration changes. */
export interface OfflineIntake {
  handleOfflineFlushRequest(
    subApp: string | undefined,
    payload: unknown,
    reply?: (answer: unknown) => void,
  ): void
  syncGridOfflineScope(): void
}

/** Takes the configuration from whichever host there is, and follows its changes until the returned function is called. */
export function followHostProps(offline?: OfflineIntake): () => void {
  const endScope = offline && followOfflineScope(offline)
  try {
    const first = readDevUrlHostProps() ?? getContainer()?.props
    if (first) updateHostProps(first)
  } catch (error) {
    console.error('[HostPropsProvider]', error)
    reportTelemetry({
      category: 'system',
      type: 'HostPropsInitFailed',
      scene: 'hostprops_init',
      severity: 'fatal',
      errmsg: error instanceof Error ? error.message : String(error),
      extra: { stack: (error as Error | undefined)?.stack },
    })
  }
  const endUpdates = Platform.isEmbedded()
    ? followContainer(offline)
    : Platform.isApp()
      ? followNativeApp()
      : undefined
  return () => {
    endUpdates?.()
    endScope?.()
    forgetHostProps()
  }
}

function followContainer(offline?: OfflineIntake): () => void {
  return withContainerBus(() => {
    const endUpdates = listenInContainer(scopedEvent('props:update'), props =>
      updateHostProps((props ?? {}) as RawProps),
    )
    const endFlushes = listenInContainer(scopedEvent('editor.offline.flush.request'), (request, reply) =>
      offline?.handleOfflineFlushRequest(getSubAppName(), request, reply),
    )
    hostBus.emit('subapp:ready', offline ? { gridOfflineProtocol: 1 } : {})
    return () => {
      endUpdates()
      endFlushes()
    }
  })
}

const COMPARISON = '/diff'

function followNativeApp(): () => void {
  /** Versions that the app named before it sent the configuration. */
  let early: RawProps = {}
  const endConfig = hostBus.on('editor.config', config => {
    // The app named no page for the versions, and names none to leave them.
    const isBack = !config.route && getHostProps()?.route === COMPARISON
    updateHostProps({ ...config, ...(isBack && { route: '/' }), ...early })
    early = {}
  })
  const endDiff = hostBus.on('diff.show', payload => {
    const { data, error } = validateDiffInput(payload)
    if (!data) return console.warn('[HostPropsProvider] diff.show', error)
    const versions = {
      docLocalId: data.localId,
      prevSnapshot: data.prevSnapshot.snapshotBase64,
      snapshot: data.snapshot.snapshotBase64,
      route: COMPARISON,
    }
    const current = getHostProps()
    if (current) updateHostProps({ ...withoutOtherMemo(current, data.localId), ...versions })
    else early = versions
  })
  setupNativeHandler()
  return () => {
    endConfig()
    endDiff()
  }
}

/** The fields that describe one memo or hold its content. */
const MEMO_FIELDS = [
  'documentId',
  'cardId',
  'docName',
  'fromType',
  'auth',
  'stateBase64',
  'stateBase64SourceLocalId',
  'currentStateBase64',
  'appendHtml',
  'displayHtml',
  'initComponents',
  'pendingMeetingPublish',
  'publishedMeetingStateBase64',
  'confirmedRecordingNotes',
  'anchor',
]

/** The configuration without the content of another memo, which would be written into this one. */
function withoutOtherMemo(props: HostProps, localId: string): RawProps {
  if (props.docLocalId === localId) return props
  return Object.fromEntries(Object.entries(props).filter(([field]) => !MEMO_FIELDS.includes(field)))
}

const OFFLINE_SCOPE = ['gridOfflineScope', 'documentId', 'docLocalId', '_deactivated'] as const

function followOfflineScope({ syncGridOfflineScope }: OfflineIntake): () => void {
  return subscribeHostProps((now, before) => {
    if (now && OFFLINE_SCOPE.some(field => now[field] !== before?.[field])) syncGridOfflineScope()
  })
}
