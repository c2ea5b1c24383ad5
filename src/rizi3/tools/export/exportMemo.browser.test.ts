import { unzipSync } from 'fflate'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openMemo } from '../../testing/testMemo.ts'
import { exportEditorHtml } from './exportHtml.ts'
import { exportEditorPngDebounced } from './exportImage.ts'

/** What the page offered as downloads. */
let saved: { name: string; file: Promise<Blob> }[]

beforeEach(() => {
  saved = []
  vi.spyOn(console, 'warn').mockReturnValue()
})

document.addEventListener('click', event => {
  const link = (event.target as Element).closest<HTMLAnchorElement>('a[download]')
  if (!link) return
  event.preventDefault()
  saved.push({ name: link.download, file: fetch(link.href).then(response => response.blob()) })
})

afterEach(() => {
  vi.restoreAllMocks()
  document.body.replaceChildren()
})

function open(content: string) {
  const editor = openMemo(content)
  editor.view.dom.parentElement!.className = 'memo-page'
  return editor
}

test('the HTML holds the whole memo and nothing of the screen', async () => {
  const editor = open(
    `<h2>Plan</h2><p>hidden needle</p><h2>Next</h2><pre data-collapsed="true"><code>\ncode</code></pre>
    <img src="/missing.png"><ul data-type="taskList"><li data-type="taskItem" data-checked="true"><p>done</p></li></ul>`,
  )
  // Blocks get their ids a moment later.
  await expect.poll(() => editor.state.doc.firstChild!.attrs.id).toBeTruthy()
  editor.commands.setSearchTerm('needle')
  editor.view.dom.querySelector<HTMLElement>('.richkit-heading-fold')!.click()
  expect(editor.view.dom.querySelector('.richkit-folded')).not.toBeNull()
  const before = editor.state.doc

  const result = await exportEditorHtml({ title: '<Plan>' })
  if (!result.ok) throw result.error
  expect(result.failedImageCount).toBe(1)
  const page = new DOMParser().parseFromString(result.html, 'text/html')
  expect(page.title).toBe('<Plan>')
  const text = page.body.textContent
  for (const word of ['hidden needle', 'code', 'done', 'www.orvik.com']) expect(text).toContain(word)
  // Pasting parses HTML more than once.
  const pasted = new DOMParser().parseFromString(page.body.innerHTML, 'text/html')
  expect(pasted.querySelector('pre')!.textContent).toBe('\ncode')
  expect(page.querySelector('input')!.defaultChecked).toBe(true)
  const screen =
    '.richkit-folded, .richkit-heading-fold, .richkit-search-result, .richkit-search-current, [contenteditable], select'
  expect(page.querySelector(screen)).toBeNull()
  expect(editor.state.doc).toBe(before)
  expect(editor.view.dom.querySelector('.richkit-folded')).not.toBeNull()
})

test('on paper, rows and cards stay in one piece, and formulas fit', async () => {
  const formula = Array.from({ length: 40 }, (_, at) => `x_{${at}}`).join(' + ')
  const tall = '<p>a</p>'.repeat(40)
  open(
    `<table><tr><td>a</td></tr><tr><td>${tall}</td></tr></table><div data-type="surveyBlot"></div><div data-type="katexBlock" text="${formula}"></div>`,
  )
  const result = await exportEditorHtml()
  if (!result.ok) throw result.error
  const frame = document.createElement('iframe')
  Object.assign(frame, { srcdoc: result.html, width: 800 })
  const isLoaded = new Promise(loaded => frame.addEventListener('load', loaded))
  document.body.append(frame)
  await isLoaded
  const page = frame.contentDocument!
  await page.fonts.ready
  const isWhole = [...page.querySelectorAll<HTMLElement>('tr, .node-surveyBlot')].map(
    ({ dataset }) => dataset.noPageBreak === 'true',
  )
  expect(isWhole).toEqual([true, false, true])
  const { scrollWidth, clientWidth } = page.querySelector('div.formula')!
  expect(scrollWidth).toBe(clientWidth)
  expect(page.querySelector('.katex')!.getBoundingClientRect().width).toBeGreaterThan(400)
})

test('requests that come together become one picture, with what the last one asks for', async () => {
  open('<p>a</p>')
  const requests = [{ fileName: 'first' }, { title: 'Plan' }, { fileName: 'a/b.png', containerWidth: 300 }]
  const results = await Promise.all(requests.map(exportEditorPngDebounced))
  expect(results[0]).toMatchObject({ ok: true, fileName: 'a b.png', failedImageCount: 0 })
  expect(results.every(result => result === results[0])).toBe(true)
  expect(saved.map(({ name }) => name)).toEqual(['a b.png'])
  const picture = await createImageBitmap(await saved[0].file)
  expect(picture.width).toBe(300 * 2 * devicePixelRatio)
})

test('a memo that is too long for one picture becomes an archive of several', async () => {
  const tall = Object.assign(document.createElement('div'), { textContent: 'tall' })
  tall.style.height = '17000px'
  const result = await exportEditorPngDebounced({
    sourceSnapshot: tall,
    fileName: 'Long',
    containerWidth: 200,
    showFooter: false,
  })
  expect(result).toMatchObject({ ok: true, fileName: 'Long.zip', partCount: 5 })
  const archive = unzipSync(new Uint8Array(await (await saved[0].file).arrayBuffer()))
  expect(Object.keys(archive)).toEqual([1, 2, 3, 4, 5].map(part => `Long-0${part}.png`))
  const pictures = Object.values(archive).map(picture => createImageBitmap(new Blob([picture])))
  const heights = (await Promise.all(pictures)).map(({ height }) => height)
  expect(Math.max(...heights) - Math.min(...heights)).toBeLessThan(20)
})

test('an export without a memo fails, and the next one works', async () => {
  expect(await exportEditorPngDebounced({ debounceMs: 0 })).toMatchObject({ ok: false })
  expect(await exportEditorHtml()).toMatchObject({ ok: false })
  open('<p>a</p>')
  const result = await exportEditorHtml()
  expect(result.ok && result.html).toContain('<title>Memo Export</title>')
})
