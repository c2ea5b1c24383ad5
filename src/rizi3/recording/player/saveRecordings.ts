import { emitRecordingDiagnostic } from '../diagnostics.ts'
import { type MeetingAudioFile, readSound } from './audioFiles.ts'
import { detectDownloadExtension } from './audioFormat.ts'

/** Saves all recordings of a card as files. One that can't be read doesn't keep back the others. */
export async function saveRecordings(cardId: string, files: readonly MeetingAudioFile[]): Promise<void> {
  const failures: unknown[] = []
  for (const [index, file] of files.entries()) {
    try {
      const sound = await readSound(file)
      const name = `meeting-${cardId.slice(0, 8)}-${index + 1}.${await detectDownloadExtension(sound, file.url)}`
      const url = URL.createObjectURL(sound)
      follow(url, { download: name })
      setTimeout(() => URL.revokeObjectURL(url), 60_000)
    } catch (error) {
      failures.push(error)
      if (file.local) {
        console.warn('[AIMeetingNote] 读取本机录音失败，跳过这一段', error)
        continue
      }
      console.warn('[AIMeetingNote] 录音取流失败，退回直接下载', error)
      // Browsers don't save files of other origins: the click would leave the memo.
      follow(file.url, { target: '_blank', rel: 'noopener noreferrer' })
    }
  }
  emitRecordingDiagnostic('local_audio_download', cardId, {
    phase: 'dispatch',
    result: failures.length ? (failures.length < files.length ? 'partial' : 'failed') : 'dispatched',
    segmentCount: files.length - failures.length,
    ...(failures.length && { failedCount: failures.length }),
  })
}

function follow(href: string, options: Partial<HTMLAnchorElement>) {
  Object.assign(document.createElement('a'), { href, ...options }).click()
}
