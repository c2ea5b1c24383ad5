import { afterEach, expect, test, vi } from 'vitest'
import { openTestContainer } from '../../testing/testContainer.ts'
import { saveRecordings } from './saveRecordings.ts'

afterEach(() => vi.restoreAllMocks())

test.each([
  ['go to the folder that was chosen', { status: 'selected', downloadId: 'a b' }, ['#downloadId=a%20b']],
  ['are not saved when nobody chose a folder', { status: 'cancelled' }, []],
])('in the desktop app, recordings %s', async (_name, reply, marks) => {
  const host = openTestContainer({ _name: 'memo', supportsMeetingAudioBatchFolderPicker: true })
  host.replies['memo:meeting-audio:choose-directory'] = reply
  const saved: string[] = []
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    saved.push(this.hash)
  })
  await saveRecordings('card', [{ url: 'data:audio/webm;base64,GkXfow==' }])
  expect(saved).toEqual(marks)
})
