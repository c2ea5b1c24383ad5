import { afterEach, expect, test, vi } from 'vitest'
import { forgetHostProps, updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { listLocalRecordings, onOwnerChange, readRecordingFile } from './localRecordings.ts'
import type { RecordingOwner } from './recordingFiles.ts'
import { callOpfsWorker } from './workerChannel.ts'

vi.mock('./workerChannel.ts', () => ({ callOpfsWorker: vi.fn() }))

afterEach(() => {
  forgetHostProps()
  vi.restoreAllMocks()
})

const signIn = (owner: Partial<RecordingOwner>) => {
  vi.spyOn(console, 'log').mockReturnValue()
  updateHostProps(owner)
}

test.each<[string, Partial<RecordingOwner>, Partial<RecordingOwner>, boolean]>([
  ['the same ids', { accountId: 'a', orgId: 'o' }, { accountId: 'a', orgId: 'o' }, true],
  ['a host that names no organisation', {}, {}, true],
  ['ids that the host named later', {}, { accountId: 'a', orgId: 'o' }, true],
  ['another organisation', { orgId: 'o' }, { orgId: 'p' }, false],
  ['another user', {}, { userId: 'ben' }, false],
  ['nobody', {}, { userId: '' }, false],
  ['another memo', {}, { docLocalId: 'other' }, false],
])('recordings and %s', async (_who, recorded, signedIn, isShown) => {
  const owner = { userId: 'ann', docLocalId: 'memo', ...recorded }
  const recording = { dir: 'card__1', files: [], meta: null, owner }
  const file = new Blob()
  vi.mocked(callOpfsWorker).mockImplementation(
    async op => (op === 'list' ? [recording] : { file, owner }) as never,
  )
  signIn({ userId: 'ann', docLocalId: 'memo', ...signedIn })
  expect(await listLocalRecordings()).toEqual(isShown ? [recording] : [])
  await expect(readRecordingFile('card__1', 'segment-1.webm').catch(() => null)).resolves.toBe(
    isShown ? file : null,
  )
})

test('who may play what lies here is asked anew only when somebody else is signed in', () => {
  const changed = vi.fn()
  const end = onOwnerChange(changed)
  const users = [{ userId: 'ann' }, { userId: 'ann', orgId: 'o' }, { userId: 'ben', orgId: 'o' }, {}]
  const counts = users.map(user => {
    signIn({ docLocalId: 'memo', ...user })
    return changed.mock.calls.length
  })
  expect(counts).toEqual([1, 1, 2, 3])
  end()
})
