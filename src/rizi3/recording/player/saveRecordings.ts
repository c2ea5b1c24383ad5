import { saveFile } from '../../../common/saveFile.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getContainer } from '../../shell/container.ts'
import { emitRecordingDiagnostic } from '../diagnostics.ts'
import { type MeetingAudioFile, readSound } from './audioFiles.ts'
import { detectDownloadExtension } from './audioFormat.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface Asked {
    /** Has the user of the desktop app choose one folder for all recordings of a card. */
    'memo:meeting-audio:choose-directory': {
      question: { cardId: string }
      /** `status` is "selected" or "cancelled". The addresses of the downloads end in `#downloadId=…`. */
      reply: { status?: string; downloadId?: string }
    }
  }
}

/** Saves all recordings of a card as files. One that can't be read doesn't keep back the others. */
export async function saveRecordings(cardId: string, files: readonly MeetingAudioFile[]): Promise<void> {
  const mark = getContainer()?.props?.supportsMeetingAudioBatchFolderPicker
    ? await chooseFolder(cardId, files)
    : ''
  if (mark === null) return
  const failures: unknown[] = []
  for (const [index, file] of files.entries()) {
    try {
      const segment = { segmentIndex: index + 1, segmentCount: files.length }
      const sound = await readSound(file, 'download', segment)
      const name = `meeting-${cardId.slice(0, 8)}-${index + 1}.${await detectDownloadExtension(sound, file.url)}`
      saveFile(sound, name, mark)
    } catch (error) {
      failures.push(error)
      if (file.local) {
        console.warn('[AIMeetingNote] 读取本机录音失败，跳过这一段', error)
        continue
      }
      console.warn('[AIMeetingNote] 录音取流失败，退回直接下载', error)
      // Browsers don't save files of other origins: the click would leave the memo.
      const link = { href: file.url, target: '_blank', rel: 'noopener noreferrer' }
      Object.assign(document.createElement('a'), link).click()
    }
  }
  report(cardId, files, {
    phase: 'dispatch',
    result: failures.length ? (failures.length < files.length ? 'partial' : 'failed') : 'dispatched',
    segmentCount: files.length - failures.length,
    ...(failures.length && { failedCount: failures.length, reason: 'read_failed' }),
  })
}

/** What tells the desktop app where a download belongs; null when no folder was chosen. */
async function chooseFolder(cardId: string, files: readonly MeetingAudioFile[]): Promise<string | null> {
  let result = 'failed'
  try {
    const reply = await hostBus.emitAsync('memo:meeting-audio:choose-directory', { cardId })
    if (reply?.status === 'selected' && reply.downloadId)
      return `#downloadId=${encodeURIComponent(reply.downloadId)}`
    if (reply?.status === 'cancelled') result = 'cancelled'
  } catch (error) {
    console.warn('[AIMeetingNote] 选择录音保存目录失败', error)
  }
  report(cardId, files, {
    phase: 'picker',
    result,
    segmentCount: 0,
    ...(result === 'failed' && { reason: 'picker_failed' }),
  })
  return null
}

/** Only what lies on this device is reported: the server knows of the others. */
function report(cardId: string, files: readonly MeetingAudioFile[], fields: object) {
  if (files.some(({ local }) => local))
    emitRecordingDiagnostic('local_audio_download', cardId, { source: 'opfs', ...fields })
}
