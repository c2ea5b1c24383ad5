import type { Editor, JSONContent } from '@tiptap/core'
import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { randomId } from '../../../common/randomId.ts'
import { openContainerChannel } from '../../shell/bus/containerChannel.ts'
import { createRemoteBridge, type RemoteBridge } from '../../shell/bus/remoteBridge.ts'
import { createSharedStateReader } from '../../shell/bus/sharedStateReader.ts'
import { useHostProps } from '../../shell/config/hostConfiguration.ts'
import type { HostProps } from '../../shell/config/hostProps.ts'
import { getSubAppName } from '../../shell/container.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { claimCard } from '../block/liveness.ts'
import { RecordingStatus } from '../status.ts'
import { endMeetingSocket, isMeetingSocketOpen } from '../transcript/meetingSocket.ts'
import { isInterim, isSentence, TranscriptMessageCode } from '../transcript/messages.ts'
import { findOrInsertMeetingCard, MeetingMemo, untilSaved } from './meetingMemo.ts'
import { TranscriptSplitView } from './TranscriptSplitView.tsx'
import { TranscriptSession } from './transcriptSession.ts'

type HostState = 'idle' | 'recording' | 'paused' | 'stopped'

const STATUSES: Record<HostState, RecordingStatus | null> = {
  idle: null,
  recording: RecordingStatus.RECORDING,
  paused: RecordingStatus.PAUSED,
  stopped: RecordingStatus.STOPPED,
}

/** Stands beside the recorder of a host that records a meeting itself: live transcript and notes. */
export default function RecordingNoteEditor() {
  const props = useHostProps()
  return props && <Meeting key={props.docLocalId} props={props} />
}

function Meeting({ props }: { props: HostProps }) {
  const isDraft = props.recordingDraft === true
  const memo = useMeetingMemo(props, isDraft)
  const [draftId] = useState(randomId)
  const cardId = isDraft ? props.cardId || draftId : (memo?.cardId ?? '')
  const [isStopped, setStopped] = useState(false)
  const host = useRecordingHost()
  const recordingState = host.read<HostState>('recordingState', 'idle')
  const language = host.read('transcriptLanguage', '')
  const session = useSession(props, cardId, isDraft, memo)
  const view = useSyncExternalStore(session.subscribe, () => session.view)
  const notes = useRef<{ json: JSONContent; text: string }>(undefined)
  const deliverNotes = useRef(() => {})

  useEffect(() => {
    if (language) session.setLanguage(language)
  }, [session, language])
  useEffect(() => {
    if (recordingState === 'recording' && cardId) session.open()
  }, [session, recordingState, cardId])
  useRecordingPresence(memo, isStopped ? 'stopped' : recordingState)

  const { bridge } = host
  useEffect(() => {
    if (!bridge) return
    let lastPcmSequence = 0
    let frames = 0
    let hasGap = false
    bridge.implement({
      onAudioChunk({ data, sequence }: { data: ArrayBuffer; sequence?: number }) {
        frames++
        if (frames === 1 || frames % 50 === 0)
          console.debug(
            `[RecordingNoteEditor][pcm-relay] onAudioChunk frame #${frames}, bytes=${data.byteLength}`,
          )
        // What a draft needs beyond this is decided by the host, from the whole recording.
        hasGap = isDraft
        if (typeof sequence === 'number') lastPcmSequence = sequence
        session.sendFrame(data)
      },
      async stop() {
        // The host may close this page on the answer.
        deliverNotes.current()
        const { messages, state } = session.view
        const isLive = state === 'live' && isMeetingSocketOpen()
        const isWhole = session.finish()
        const transcriptContent = messages
          .filter(message => isSentence(message) && message.text?.trim())
          .map(({ code, text, speakerId, lang, speakAt }) => ({
            code: String(code),
            text,
            speakerId,
            language: lang,
            speakAt,
          }))
        endMeetingSocket(!isDraft && isWhole)
        if (isDraft) {
          const needsAudioRecovery = hasGap || !isLive || messages.some(isInterim)
          return { transcriptContent, needsAudioRecovery, lastPcmSequence, notes: notes.current }
        }
        setStopped(true)
        if (memo) {
          const last = messages.findLast(isInterim)
          if (last?.text?.trim()) memo.addSentence({ ...last, code: TranscriptMessageCode.SENTENCE })
          const { sentences } = memo
          memo.write({
            recordingStatus: RecordingStatus.STOPPED,
            recordEndTime: Date.now(),
            ...(sentences.length && { transcriptContent: JSON.stringify(sentences) }),
          })
          await untilSaved()
        }
        return { transcriptContent }
      },
    })
  }, [bridge, session, memo, isDraft])

  return (
    <TranscriptSplitView
      {...view}
      recordingDraft={isDraft}
      active={recordingState === 'recording'}
      transcriptLanguage={language || 'auto'}
      onTranscriptLanguageChange={code => bridge?.notify.requestTranscriptLanguage(code)}
      onNotesContentChange={(json, { state }: Editor) => {
        notes.current = { json, text: state.doc.textBetween(0, state.doc.content.size, '\n') }
        bridge?.call.onNotes(notes.current).catch(() => {})
      }}
      deliverNotes={deliverNotes}
    />
  )
}

/** The memo of the meeting, once it is known what it holds. A draft has none yet. */
function useMeetingMemo(props: HostProps, isDraft: boolean): MeetingMemo | null {
  const [memo, setMemo] = useState<MeetingMemo | null>(null)
  const isSynced = useEditorStore(({ connectionState }) => connectionState.isSynced === true)
  const opened = useRef(props)
  useEffect(() => {
    if (isDraft) return
    const { initFn, resetFn } = useEditorStore.getState()
    initFn(opened.current).catch(error => console.error('[RecordingNoteEditor]', error))
    return () => resetFn()
  }, [isDraft])
  useEffect(() => {
    if (isDraft || !isSynced) return
    const { yDoc } = useEditorStore.getState()
    setMemo(new MeetingMemo(yDoc, findOrInsertMeetingCard(yDoc, opened.current.cardId)))
  }, [isDraft, isSynced])
  return memo
}

/** The bridge to the host's recorder; none outside of the container. */
function useRecordingHost() {
  const [host, setHost] = useState<{
    bridge: RemoteBridge
    states: ReturnType<typeof createSharedStateReader>
  } | null>(null)
  const [, setChanges] = useState(0)
  useEffect(() => {
    const channelId = getSubAppName()
    if (!channelId) return
    const channel = openContainerChannel(channelId)
    const bridge = createRemoteBridge(channelId, channel)
    const states = createSharedStateReader(bridge)
    const end = states.subscribe(() => setChanges(count => count + 1))
    setHost({ bridge, states })
    return () => {
      end()
      bridge.destroy()
      channel.close()
      setHost(null)
    }
  }, [])
  return {
    bridge: host?.bridge ?? null,
    read: <Value,>(name: string, initial: Value): Value => host?.states.read(name, initial) ?? initial,
  }
}

function useSession(props: HostProps, cardId: string, isDraft: boolean, memo: MeetingMemo | null) {
  const { docLocalId } = props
  const title = isDraft && typeof props.recordingTitle === 'string' ? props.recordingTitle : undefined
  const session = useMemo(
    () =>
      new TranscriptSession({
        cardId,
        docLocalId,
        target: isDraft
          ? { recordingDraft: true, targetId: docLocalId }
          : { standalone: true, targetType: 'ONLINE_MEETING', targetId: docLocalId },
        onSentence: sentence => memo?.addSentence(sentence),
      }),
    [cardId, docLocalId, isDraft, memo],
  )
  useEffect(() => () => session.dispose(), [session])
  useEffect(() => session.setTitle(title), [session, title])
  return session
}

/** The others in the memo see that the meeting is being recorded, and by whom. */
function useRecordingPresence(memo: MeetingMemo | null, state: HostState) {
  useEffect(() => {
    const status = STATUSES[state]
    if (!memo || !status || memo.status === RecordingStatus.STOPPED) return
    memo.write({ recordingStatus: status })
    memo.begin()
    if (state === 'stopped') return
    return claimCard(useEditorStore.getState().yDoc, memo.cardId)
  }, [memo, state])
}
