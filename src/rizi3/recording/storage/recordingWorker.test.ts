import { afterEach, expect, test, vi } from 'vitest'

afterEach(() => vi.unstubAllGlobals())

/**
 * A file as Safari before 16.4 and Chromium before 108 have it: all but `write` return a promise, and nothing else may be
 * done to the file until that has settled.
 */
function oldFile() {
  let text = ''
  let isOpen = false
  let isPending = false
  const inTurn = <Value>(operation: () => Value) => {
    if (isPending) throw new Error('There is a pending operation on the access handle')
    return operation()
  }
  const later = (operation: () => unknown) =>
    inTurn(async () => {
      isPending = true
      await new Promise(resolve => setTimeout(resolve))
      isPending = false
      return operation()
    })
  const access = {
    write: (bytes: Uint8Array, { at }: { at: number }) =>
      inTurn(() => {
        text = text.slice(0, at) + new TextDecoder().decode(bytes)
        return bytes.length
      }),
    getSize: () => later(() => text.length),
    truncate: (size: number) => later(() => (text = text.slice(0, size))),
    flush: () => later(() => {}),
    close: () => later(() => (isOpen = false)),
  }
  return {
    getFile: async () => new Blob([text]),
    async createSyncAccessHandle() {
      if (isOpen) throw new Error('The file is open')
      isOpen = true
      return access
    },
  }
}

test('older browsers, too, store all slices of a recording, and how it ended', async () => {
  const files: Record<string, ReturnType<typeof oldFile>> = {}
  const directory = {
    getDirectoryHandle: async () => directory,
    getFileHandle: async (name: string) => (files[name] ??= oldFile()),
  }
  const worker = { postMessage: vi.fn(), onmessage: (_event: object) => {} }
  vi.stubGlobal('self', worker)
  vi.stubGlobal('navigator', { storage: { getDirectory: async () => directory } })
  await import('./recordingWorker.ts')

  const append = (file: string, text: string) => {
    const bytes = new TextEncoder().encode(text).buffer
    return { op: 'appendChunk', file, bytes }
  }
  const finish = (state: string) => ({ op: 'finish', meta: { state } })
  const slices = [append('1', 'one '), append('1', 'two'), append('2', 'three')]
  for (const request of [...slices, finish('a'), finish('b'), finish('c')])
    worker.onmessage({ data: { dir: 'card__1', ...request } })
  await vi.waitFor(() => expect(worker.postMessage).toHaveBeenCalledTimes(6))

  const texts = await Promise.all(Object.values(files).map(async file => (await file.getFile()).text()))
  expect(texts).toEqual([
    'one two',
    'three',
    '{"edition":2,"meta":{"state":"b"}}',
    '{"edition":3,"meta":{"state":"c"}}',
  ])
})
