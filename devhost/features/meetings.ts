import { AudioLines } from 'lucide-react'
import type { Answers } from '../client/nativeFrame.ts'
import type { HostFeature, Send } from '../feature.ts'

interface UploadedSound {
  cardId: string
  docLocalId: string
  purpose?: 'archive'
  uploadRequestId?: string
  audioBlob?: Blob[]
  audioBase64?: string[]
}

/** Meeting cards: the host uploads their sound, and in the native app it records. All that is said is made up. */
export const meetings: HostFeature = {
  title: 'Meetings (their texts are made up)',
  toolbar: [{ text: 'memo.meeting.note', icon: AudioLines, command: 'editor.insert.aiMeetingNote' }],
  configuration: ({ view }) => ({
    wsUrlAIMeetingNote: `${location.origin.replace('http', 'ws')}/meetings`,
    ...(view === 'web' && { supportsMeetingAudioBatchFolderPicker: false }),
  }),
  buttons({ memo }) {
    const states = { holdLanguages: false, failUploads: false }
    const steer = (action: string, content: object) =>
      void fetch(`/meetings/${memo}/${action}`, { method: 'POST', body: JSON.stringify(content) })
    const toggle = (label: string, name: keyof typeof states) => ({
      label,
      isOn: () => states[name],
      run() {
        states[name] = !states[name]
        steer('conditions', { [name]: states[name] })
      },
    })
    const close = (label: string, code: number) => ({ label, run: () => steer('close', { code }) })
    return [
      { label: 'Say a sentence', run: () => steer('say', {}) },
      { label: 'Cut the transcript', run: () => steer('cut', {}) },
      close('Close: token expired', 4401),
      close('Close: try again', 4503),
      close('Close: give up', 4400),
      toggle("Don't answer language switches", 'holdLanguages'),
      toggle('Fail uploads', 'failUploads'),
    ]
  },
  answers(_person, { memo, view }, send) {
    const isWeb = view === 'web' || view === 'shadow'
    return {
      'editor.request.microphone': () => ({ code: 0, data: { granted: '1' } }),
      'editor.upload.audio': params => {
        const upload = params as unknown as UploadedSound
        void uploadAll(memo, upload).then(result =>
          send('editor.meeting.generate.result', {
            cardId: upload.cardId,
            docLocalId: upload.docLocalId,
            uploadRequestId: upload.uploadRequestId,
            ...result,
          }),
        )
        return undefined
      },
      ...(!isWeb && appPlayer(send)),
      'editor.record.aiMeetingStatus': params => {
        if (isWeb) return undefined
        void fetch(`/meetings/${memo}/host`, { method: 'POST', body: JSON.stringify(params) })
        // The app uploads what it has recorded without being asked.
        if (params.status === 'STOPPED')
          send('editor.meeting.generate.result', {
            cardId: params.cardId,
            docLocalId: params.docLocalId,
            status: 'success',
            downloadUrl: [`${location.origin}/meetings/voices/1.wav`],
            summaryBusinessSucceeded: true,
          })
        return undefined
      },
    }
  },
}

/** The native app's own player. */
function appPlayer(send: Send): Answers {
  const audio = new Audio()
  let playing = { cardId: '', url: '' }
  const tell = (playStatus: number) =>
    send('editor.aiMeeting.playbackStatus', {
      ...playing,
      playStatus,
      currentTime: audio.currentTime,
      duration: audio.duration || 0,
    })
  audio.onplaying = audio.ontimeupdate = () => tell(audio.paused ? 2 : 1)
  audio.onpause = () => tell(2)
  audio.onended = () => tell(3)
  return {
    'editor.aiMeeting.recordings.get': () => ({ code: 0, data: { list: [] } }),
    'editor.aiMeeting.playback': ({ cardId, url, action }) => {
      if (action !== 'play') audio.pause()
      else {
        if (playing.url !== url || playing.cardId !== cardId) audio.src = String(url)
        playing = { cardId: String(cardId), url: String(url) }
        void audio.play()
      }
      return undefined
    },
  }
}

async function uploadAll(memo: string, { cardId, ...upload }: UploadedSound) {
  const purpose = upload.purpose ?? 'summary'
  const sound = upload.audioBlob ?? (await Promise.all((upload.audioBase64 ?? []).map(fromBase64)))
  const downloadUrl: string[] = []
  for (const [index, file] of sound.entries()) {
    const extension = file.type.includes('mp4') ? 'm4a' : 'webm'
    // One summary is written for all of them.
    const isLast = index === sound.length - 1
    const query = new URLSearchParams({ cardId, extension, purpose: isLast ? purpose : 'part' })
    const response = await fetch(`/meetings/${memo}/upload?${query}`, { method: 'POST', body: file })
    const { status, url, errorMsg } = await response.json()
    if (status !== 'success') return { status, errorMsg }
    downloadUrl.push(location.origin + url)
  }
  return { status: 'success', downloadUrl, ...(purpose === 'summary' && { summaryBusinessSucceeded: true }) }
}

async function fromBase64(text: string): Promise<Blob> {
  return (await fetch(`data:audio/webm;base64,${text}`)).blob()
}
