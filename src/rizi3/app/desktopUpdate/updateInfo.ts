import { isRecord } from '../../../common/isRecord.ts'
import { getDesktopShell } from '../../shell/desktopShell.ts'

/** What the shell says of an update: its updaters put the same things in different places. */
export function versionOf(info: unknown): string | undefined {
  const { version, updateInfo, info: inner, releaseName } = record(info)
  const found = [version, record(updateInfo).version, record(inner).version, releaseName].find(Boolean)
  return found === undefined ? undefined : String(found)
}

export function extractReleaseNotes(info: unknown): string[] | undefined {
  const { releaseNotes, updateInfo, versionLog } = record(info)
  const notes = releaseNotes ?? record(updateInfo).releaseNotes ?? versionLog
  if (typeof notes === 'string') return [notes]
  if (!Array.isArray(notes)) return undefined
  return notes
    .map(entry => {
      const { note, content, text } = record(entry)
      return typeof entry === 'string' ? entry : (note ?? content ?? text)
    })
    .filter((entry): entry is string => typeof entry === 'string' && entry !== '')
}

export function updateErrorText(error: unknown): string {
  if (typeof error === 'string' && error) return error
  const { message } = record(error)
  return typeof message === 'string' && message ? message : 'Update failed, please try again later'
}

let result: Promise<unknown> | undefined

/** What came of the shell's last check for updates. Asked once per page. */
export function getUpdateResult(): Promise<unknown> {
  result ??= (async () => getDesktopShell()?.api?.updater?.getUpdateResult?.())().catch(error => {
    console.warn('[memo-update] getUpdateResult failed', error)
  })
  return result
}

const record = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})
