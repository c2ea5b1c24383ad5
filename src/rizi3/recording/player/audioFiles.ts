import type { Editor } from '@tiptap/core'
import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { getEditorSharedDoc } from '../../editing/yjs/sharedDocument.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { Platform } from '../../shell/platform.ts'
import type { MeetingCardAttributes } from '../block/attributes.ts'
import { emitRecordingDiagnostic, type Segment } from '../diagnostics.ts'
import { observeCardAudioEntries, parseAudioEntries, storedAudioEntries } from '../storage/audioEntries.ts'
import { listLocalRecordings, onOwnerChange, readRecordingFile } from '../storage/localRecordings.ts'
import { cardIdOfRecordingDir, type StoredRecording } from '../storage/recordingFiles.ts'
import { onRecoveryMessage } from '../storage/recoveryChannel.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface Asked {
    /** What the native app has recorded for a card and not uploaded yet. Only the app can play it. */
    'editor.aiMeeting.recordings.get': {
      question: { cardId: string }
      reply: { data?: { list?: { url?: string }[] } }
    }
  }
}

/** A recording that a card can play and save. */
export interface MeetingAudioFile {
  url: string
  /** One that lies on this device. */
  local?: LocalAudio
}

interface LocalAudio {
  dir: string
  name: string
}

/** Others write the addresses: only these can't run anything or lead into the page. */
export function isSafeAudioUrl(url: string): boolean {
  try {
    return ['http:', 'https:'].includes(new URL(url, location.href).protocol)
  } catch {
    return false
  }
}

export async function readSound(
  { url, local }: MeetingAudioFile,
  purpose: 'play' | 'download',
  segment: Segment,
): Promise<Blob> {
  if (local) return readLocalSound(local, purpose, segment)
  const response = await fetch(url)
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return response.blob()
}

async function readLocalSound({ dir, name }: LocalAudio, purpose: string, segment: Segment): Promise<Blob> {
  const startedAt = performance.now()
  const report = (result: string, totalBytes?: number) =>
    emitRecordingDiagnostic('local_audio_read', cardIdOfRecordingDir(dir), {
      audioSource: 'local_opfs',
      ...segment,
      purpose,
      source: 'opfs',
      result,
      totalBytes,
      readMs: Math.round(performance.now() - startedAt),
    })
  try {
    const sound = await readRecordingFile(dir, name)
    report('ok', sound.size)
    return sound
  } catch (error) {
    report('read_failed')
    throw error
  }
}

/** All parts of a card's meeting in the order of recording: what is uploaded, then what waits for it on this device. */
export function useMeetingAudioFiles(
  editor: Editor,
  { cardId, audioFiles, recordStartTime, recordingStatus }: MeetingCardAttributes,
): readonly MeetingAudioFile[] {
  const yDoc = getEditorSharedDoc(editor)
  const shared = useSyncExternalStore(
    changed => (yDoc ? observeCardAudioEntries(yDoc, changed) : () => {}),
    () => storedAudioEntries(yDoc, cardId ?? ''),
  )
  const uploaded = useMemo<readonly MeetingAudioFile[]>(() => {
    const entries = parseAudioEntries(shared) ?? parseAudioEntries(audioFiles) ?? []
    return entries.flatMap(({ url }) => (isSafeAudioUrl(url) ? [{ url }] : []))
  }, [shared, audioFiles])
  const hasUploaded = useRef(false)
  hasUploaded.current = uploaded.length > 0

  const [onDevice, setOnDevice] = useState<readonly MeetingAudioFile[]>([])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a recording that ends is a new one
  useEffect(() => {
    if (!cardId || !recordStartTime) return
    let isCurrent = true
    const look = async () => {
      const waiting = Platform.isApp() ? recordingsOfApp(cardId) : recordingsOfPage(cardId, recordStartTime)
      const files = await waiting.catch(() => {
        const failure = { source: 'opfs', reason: 'query_failed' }
        if (!hasUploaded.current) emitRecordingDiagnostic('local_audio_unavailable', cardId, failure)
        return []
      })
      if (isCurrent) setOnDevice(files)
    }
    const ends = [
      onRecoveryMessage(({ type }) => type !== 'uploading' && void look()),
      onOwnerChange(() => void look()),
    ]
    void look()
    return () => {
      isCurrent = false
      for (const end of ends) end()
    }
  }, [cardId, recordStartTime, recordingStatus])
  return useMemo(() => [...uploaded, ...onDevice], [uploaded, onDevice])
}

async function recordingsOfApp(cardId: string): Promise<MeetingAudioFile[]> {
  const { data } = await hostBus.emitAsync('editor.aiMeeting.recordings.get', { cardId })
  return (data?.list ?? []).flatMap(({ url }) => (url?.startsWith('local:') ? [{ url }] : []))
}

async function recordingsOfPage(cardId: string, meetingStart: number): Promise<MeetingAudioFile[]> {
  return (await listLocalRecordings()).flatMap(each => waitingFiles(each, cardId, meetingStart))
}

function waitingFiles(
  { dir, files, endedAt, meta }: StoredRecording,
  cardId: string,
  meetingStart: number,
): MeetingAudioFile[] {
  const isOfMeeting = cardIdOfRecordingDir(dir) === cardId && endedAt >= meetingStart
  if (!isOfMeeting || meta?.state === 'recording' || meta?.state === 'uploaded') return []
  return files.map(({ name }) => ({ url: `local:${dir}/${name}`, local: { dir, name } }))
}
