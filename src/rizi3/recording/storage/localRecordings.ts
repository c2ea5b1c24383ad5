import { getHostProps, subscribeHostProps } from '../../shell/config/hostConfiguration.ts'
import {
  cardIdOfRecordingDir,
  FILES,
  isRecordingDir,
  RECORDINGS_ROOT,
  type RecordingOwner,
  type StoredRecording,
} from './recordingFiles.ts'
import { callOpfsWorker } from './workerChannel.ts'

/** Who is signed in, and the open memo. Null while the host hasn't named both. */
export function currentRecordingOwner(): RecordingOwner | null {
  const { accountId, userId, orgId, docLocalId } = getHostProps() ?? {}
  return userId && docLocalId ? { accountId, userId, orgId, docLocalId } : null
}

/** Recordings on this device belong to one user and one memo. Account and organisation count where both sides know them. */
function belongsToCurrentOwner(owner: RecordingOwner | null): boolean {
  const current = currentRecordingOwner()
  if (!owner || !current) return false
  const isSame = (one?: string, other?: string) => !one || !other || one === other
  return (
    owner.userId === current.userId &&
    owner.docLocalId === current.docLocalId &&
    isSame(owner.accountId, current.accountId) &&
    isSame(owner.orgId, current.orgId)
  )
}

/** Calls back when what could be read here can't be any more, or other recordings can, until the returned function is called. */
export function onOwnerChange(listener: () => void): () => void {
  let owner = currentRecordingOwner()
  return subscribeHostProps(() => {
    const isSame = owner ? belongsToCurrentOwner(owner) : !currentRecordingOwner()
    owner = currentRecordingOwner()
    if (!isSame) listener()
  })
}

/** The recordings of the current owner, oldest first. */
export async function listLocalRecordings(): Promise<StoredRecording[]> {
  if (!currentRecordingOwner()) return []
  const all = await callOpfsWorker('list', {})
  return all.filter(({ owner }) => belongsToCurrentOwner(owner)).sort(byStart)
}

function byStart(one: StoredRecording, other: StoredRecording): number {
  const startOf = ({ dir }: StoredRecording) => Number(dir.split('__').at(-1))
  return startOf(one) - startOf(other)
}

/** The ids of the cards that have sound on this device. */
export async function scanLocalRecordingCards(): Promise<Set<string>> {
  try {
    const all = await listLocalRecordings()
    return new Set(all.filter(({ files }) => files.length).map(({ dir }) => cardIdOfRecordingDir(dir)))
  } catch (error) {
    console.warn('[recording-storage] 扫描本地录音失败，一律按「没有」处理', error)
    return new Set()
  }
}

/** Rejects when the recording isn't the current owner's: the user may have changed since it was listed. */
export async function readRecordingFile(dir: string, name: string): Promise<Blob> {
  const { file, owner } = await callOpfsWorker('readFile', { dir, name })
  if (!belongsToCurrentOwner(owner)) throw new Error('The recording belongs to somebody else')
  return file
}

/**
 * Deletes a recording from this device, without the worker if need be. A failure counts only where the recording could
 * still be uploaded.
 */
export async function discardRecording(dir: string, requiresStorage = false): Promise<void> {
  if (!isRecordingDir(dir)) throw new Error('Invalid recording directory')
  try {
    await callOpfsWorker('discardRecording', { dir })
  } catch (error) {
    if (!navigator.storage?.getDirectory) {
      if (requiresStorage) throw error
      return
    }
    const isGone = await removeDirectly(dir)
    if (!isGone) throw error
  }
}

async function removeDirectly(dir: string): Promise<boolean> {
  const isMissing = (error: unknown) => (error as Error).name === 'NotFoundError'
  try {
    const root = await (await navigator.storage.getDirectory()).getDirectoryHandle(RECORDINGS_ROOT)
    try {
      await root.removeEntry(dir, { recursive: true })
    } catch (error) {
      if (isMissing(error)) return true
      // A file that is still open keeps its directory. Without these, nobody uploads what was thrown away.
      const directory = await root.getDirectoryHandle(dir)
      for (const file of FILES.recovery) {
        await directory.removeEntry(file).catch(fault => {
          if (!isMissing(fault)) console.warn('[recording-storage] 无法删除已放弃录音的恢复元数据', fault)
        })
      }
      return false
    }
    return true
  } catch (error) {
    return isMissing(error)
  }
}
