import { afterEach, expect, test, vi } from 'vitest'

afterEach(() => vi.unstubAllGlobals())

/** A file in Safari before 16.4 and Chromium before 108, where all but `write` answers with a promise. */
function oldFile() {
  let stored = ''
  const access = {
    write(bytes: Uint8Array, { at }: { at: number }) {
      if (!Number.isInteger(at)) throw new TypeError('Value is not of type "unsigned long long"')
      stored = stored.slice(0, at) + new TextDecoder().decode(bytes)
      return bytes.length
    },
    getSize: async () => stored.length,
    flush: async () => {},
  }
  return { createSyncAccessHandle: async () => access, text: () => stored }
}

test('older browsers, too, store each slice of a recording behind the one before', async () => {
  const file = oldFile()
  const directory = { getDirectoryHandle: async () => directory, getFileHandle: async () => file }
  const worker = { postMessage: vi.fn(), onmessage: (_event: object) => {} }
  vi.stubGlobal('self', worker)
  vi.stubGlobal('navigator', { storage: { getDirectory: async () => directory } })
  await import('./recordingWorker.ts')
  for (const slice of ['one ', 'two']) {
    const bytes = new TextEncoder().encode(slice)
    const data = { op: 'appendChunk', dir: 'card__1', file: 'segment-1.webm', bytes }
    worker.onmessage({ data })
  }
  await vi.waitFor(() => expect(worker.postMessage).toHaveBeenCalledTimes(2))
  expect(file.text()).toBe('one two')
})
