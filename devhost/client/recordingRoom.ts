import {
  buildCaptureGraph,
  createAudioContext,
  pcmConverter,
} from '../../src/rizi3/recording/audio/captureGraph.ts'
import { REMOTE_BRIDGE_EVENT } from '../../src/rizi3/shell/bus/containerChannel.ts'
import { createRemoteBridge, type RemoteMessage } from '../../src/rizi3/shell/bus/remoteBridge.ts'
import { scopedEvent } from '../../src/rizi3/shell/container.ts'
import { newToken, people } from '../people.ts'
import { commandPanel } from './commandPanel.ts'
import { openContainerFrame } from './containerFrame.ts'
import { divideRoom } from './divideRoom.ts'
import { requestServer, type ServerRequest } from './requestServer.ts'
import { trafficLog } from './trafficLog.ts'
import { usualAnswers } from './usualAnswers.ts'

const SUB_APP = 'recording-note'
type RecordingState = 'idle' | 'recording' | 'paused' | 'stopped'

/** The recorder of a desktop host, with the page that it shows beside it. `#recording/MEMO` names the memo. */
export function openRecordingRoom(room: HTMLElement): () => void {
  const [, , anna] = people
  const log = trafficLog()
  const memo = location.hash.split('/')[1] || `meeting-${Date.now().toString(36)}`
  const socket = location.origin.replace('http', 'ws')
  let isDraft = false
  let endRecorder = () => {}
  let closePage = () => {}
  let rename = () => {}
  let bridge: ReturnType<typeof createRemoteBridge>
  const states: Record<string, unknown> = { recordingState: 'idle', transcriptLanguage: 'en' }

  function publish(name: string, value: unknown) {
    states[name] = value
    bridge.notify.setSharedState(name, value)
  }

  function show() {
    endRecorder()
    closePage()
    states.recordingState = 'idle'
    const event = scopedEvent(REMOTE_BRIDGE_EVENT, SUB_APP)
    const listeners = new Set<(message: RemoteMessage) => void>()
    const props = {
      _name: SUB_APP,
      route: '/recording-note',
      docLocalId: memo,
      documentId: `server-${memo}`,
      device: 'PC',
      accountId: `account-${anna.userId}`,
      userId: anna.userId,
      userName: anna.name,
      orgId: 'orvik',
      token: newToken(anna),
      wsUrl: `${socket}/collaboration`,
      wsUrlAIMeetingNote: `${socket}/meetings`,
      recordingDraft: isDraft,
      recordingTitle: 'Weekly meeting',
    }
    const page = openContainerFrame(stage, {
      page: 'index.html',
      inShadowRoot: false,
      props,
      request: request => requestServer(anna, request as ServerRequest),
      answers: {
        ...usualAnswers(anna),
        [event](message) {
          for (const listener of listeners) listener(message as unknown as RemoteMessage)
          return undefined
        },
      },
    })
    bridge = createRemoteBridge(SUB_APP, {
      send: message => page.send(event, message),
      on(listener) {
        listeners.add(listener)
        return () => listeners.delete(listener)
      },
    })
    bridge.implement({
      getSharedState: (name: string) => states[name],
      requestTranscriptLanguage: (code: string) => publish('transcriptLanguage', code),
      requestRecordingState: (state: RecordingState) => publish('recordingState', state),
      onNotes: (notes: object) => log.add('to app', { cmdId: 'onNotes', params: { ...notes } }),
    })
    rename = () => {
      props.recordingTitle += ' (2)'
      page.send(`props:update:${SUB_APP}`, { ...props })
    }
    closePage = () => {
      bridge.destroy()
      page.close()
    }
  }

  async function record() {
    publish('recordingState', 'recording')
    const microphone = await navigator.mediaDevices.getUserMedia({ audio: true })
    const context = await createAudioContext()
    const toPcm = pcmConverter(context.sampleRate)
    let sequence = 0
    const graph = buildCaptureGraph(context, microphone, null, samples => {
      if (states.recordingState !== 'recording') return
      bridge.call.onAudioChunk({ data: toPcm(samples).buffer, sequence: ++sequence }).catch(() => {})
    })
    endRecorder = () => {
      endRecorder = () => {}
      graph.close()
      void context.close()
      for (const track of microphone.getTracks()) track.stop()
    }
  }

  async function stop() {
    endRecorder()
    const answer = await bridge.call.stop()
    publish('recordingState', 'stopped')
    log.add('to app', { cmdId: 'stop', params: answer as Record<string, unknown> })
  }

  const panel = commandPanel({
    'The recorder': [
      { label: 'Record', run: () => void record(), isOn: () => states.recordingState === 'recording' },
      { label: 'Pause', run: () => publish('recordingState', 'paused') },
      { label: 'Stop', run: () => void stop() },
      {
        label: 'Draft',
        isOn: () => isDraft,
        run() {
          isDraft = !isDraft
          show()
        },
      },
      { label: 'Change its title', run: () => rename() },
      { label: 'Open the memo', run: () => void open(`#memo/${memo}/web/haruto`, '_blank') },
    ],
  })
  const stage = divideRoom(room, [panel, log.element])
  show()
  return () => {
    endRecorder()
    closePage()
  }
}
