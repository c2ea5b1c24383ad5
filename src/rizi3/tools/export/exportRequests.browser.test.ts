import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestContainer } from '../../testing/testContainer.ts'
import { exportEditorPngDebounced } from './exportImage.ts'
import { listenForExports } from './listenForExports.ts'

const host = openTestContainer({ _name: 'memo' })

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockReturnValue()
})
afterEach(() => {
  vi.restoreAllMocks()
  document.body.replaceChildren()
})

test('a request is answered whatever it holds, and the next one works', async () => {
  const stop = listenForExports()
  document.body.innerHTML = '<div class="memo-page"><div class="ProseMirror">a</div></div>'
  const ask = async (request: object) => {
    host.emitted.length = 0
    host.send('editor.export.request', { debounceMs: 0, showFooter: false, ...request })
    await expect.poll(() => host.emitted, { timeout: 30_000 }).toHaveLength(1)
    return host.emitted[0].payload
  }
  expect(await ask({ fileName: 42 })).toMatchObject({ ok: false })
  const nulls = { fileName: null, title: null, scale: null, containerWidth: null, waitImageTimeoutMs: null }
  expect(await ask(nulls)).toMatchObject({
    ok: true,
    format: 'image',
    fileName: expect.stringMatching(/^memo_\d+\.png$/),
  })
  expect(await ask({ format: 'html', ...nulls })).toMatchObject({ ok: true, format: 'html' })
  stop()
})

test('in a shadow root, the picture is the same as elsewhere', async () => {
  const sourceSnapshot = document.createElement('div')
  sourceSnapshot.innerHTML = `<p style="color:red">text</p><svg width="200" height="60" fill="none" stroke="green"
    stroke-width="3" stroke-linecap="round"><path d="M10 50 L 100 50"/>
    <text x="100" y="20" text-anchor="end" dominant-baseline="hanging" fill="blue" stroke="none">label</text></svg>`
  const picture = async () => {
    const result = await exportEditorPngDebounced({ sourceSnapshot, showFooter: false, containerWidth: 300 })
    if (!result.ok) throw result.error
    return result.canvas!.toDataURL()
  }
  const expected = await picture()
  document.body.replaceChildren()
  host.container.shadowRoot = document.body
    .appendChild(document.createElement('div'))
    .attachShadow({ mode: 'open' })
  expect((await picture()) === expected).toBe(true)
})
