import { bytesToBase64 } from '../../../common/base64.ts'
import { createEmitter } from '../../../common/createEmitter.ts'
import { randomId } from '../../../common/randomId.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { Platform } from '../../shell/platform.ts'
import { SETTINGS } from '../settings.ts'

/** Sound of a meeting that the host uploads. Without `purpose`, its summary is written from it. */
interface MeetingUploadPayload {
  cardId: string
  docLocalId: string
  lang: string
  purpose?: 'archive'
  /** The user's notes help the summary. */
  noteContent?: string
  sampleRate?: number
  channelCount?: number
  /** In the container. */
  audioBlob?: Blob[]
  uploadRequestId?: string
  /** Elsewhere. */
  audioBase64?: string[]
}

/** What became of it. */
export interface MeetingGenerateResult {
  cardId?: string
  docLocalId?: string
  uploadRequestId?: string
  status?: string
  downloadUrl?: string[]
  errorMsg?: string
  /** What the summary service said; absent for an archive. */
  summaryBusinessSucceeded?: boolean
}

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.upload.audio': MeetingUploadPayload
  }
  interface ToPage {
    'editor.meeting.generate.result': MeetingGenerateResult
  }
}

const MAX_AUDIO_UPLOAD_BYTES = 500 * 1024 * 1024
/** Longer texts than this can't be made: browsers give an empty one without an error. */
const MAX_BASE64_BYTES = 380 * 1024 * 1024

/** How large a file may be that somebody chooses. Long meetings are larger. */
export function mostUploadBytes(): number {
  return Platform.isEmbedded() ? MAX_AUDIO_UPLOAD_BYTES : MAX_BASE64_BYTES
}

interface Waiting {
  cardId: string
  requestId?: string
  settle(result: MeetingGenerateResult): void
}

/** The uploads whose outcome the host still owes. */
const waiting = new Set<Waiting>()
/** Outside the container a result names only its card, so each card has one upload at a time. */
const lastOfCard = new Map<string, Promise<unknown>>()
let isListening = false
/** Results of what the native app has recorded and uploaded by itself. */
const uploadsOfApp = createEmitter<MeetingGenerateResult>()

export function onUploadOfApp(listener: (result: MeetingGenerateResult) => void): () => void {
  listenToHost()
  return uploadsOfApp.subscribe(listener)
}

function listenToHost() {
  if (!isListening) hostBus.on('editor.meeting.generate.result', receive)
  isListening = true
}

type Upload = Pick<MeetingUploadPayload, 'cardId' | 'lang' | 'purpose' | 'noteContent'> & {
  sound: readonly Blob[]
  /** The sound comes from the recorder, which knows how it was recorded. */
  isRecording: boolean
}

/** Has the host upload sound, and waits for the outcome. Rejects when the sound can't be handed over, or nothing is heard. */
export async function uploadMeetingSound(upload: Upload): Promise<MeetingGenerateResult> {
  if (Platform.isEmbedded()) return send(upload)
  const turn = (lastOfCard.get(upload.cardId) ?? Promise.resolve()).then(() => send(upload))
  lastOfCard.set(
    upload.cardId,
    turn.catch(() => {}),
  )
  return turn
}

async function send({ sound, isRecording, ...fields }: Upload): Promise<MeetingGenerateResult> {
  const isEmbedded = Platform.isEmbedded()
  if (!isEmbedded && sound.some(({ size }) => size > MAX_BASE64_BYTES))
    throw new Error('The sound is too large to be uploaded')
  const uploadRequestId = isEmbedded ? randomId() : undefined
  const payload: MeetingUploadPayload = {
    ...fields,
    docLocalId: getHostProps()?.docLocalId ?? '',
    ...(isRecording && { sampleRate: SETTINGS.sampleRate, channelCount: 1 }),
    ...(isEmbedded
      ? { audioBlob: [...sound], uploadRequestId }
      : { audioBase64: await Promise.all(sound.map(toBase64)) }),
  }
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      waiting.delete(entry)
      reject(new Error('The host never told what became of the upload'))
    }, SETTINGS.uploadWait)
    const entry: Waiting = {
      cardId: fields.cardId,
      requestId: uploadRequestId,
      settle(result) {
        clearTimeout(timer)
        waiting.delete(entry)
        resolve(result)
      },
    }
    waiting.add(entry)
    listenToHost()
    hostBus.emit('editor.upload.audio', payload)
  })
}

async function toBase64(sound: Blob): Promise<string> {
  return bytesToBase64(new Uint8Array(await sound.arrayBuffer()))
}

/** Takes a result to the upload that it belongs to. Others are for another page, or come too late. */
function receive(result: MeetingGenerateResult) {
  const { uploadRequestId, cardId, docLocalId } = result
  if (docLocalId && docLocalId !== getHostProps()?.docLocalId) return
  const candidates = [...waiting].filter(each =>
    uploadRequestId ? each.requestId === uploadRequestId : !cardId || each.cardId === cardId,
  )
  // A result that names nothing can only be told when there is one upload.
  if (candidates.length === 1) candidates[0].settle(result)
  else if (!candidates.length && !uploadRequestId) uploadsOfApp.emit(result)
}
