import { afterEach, expect, test, vi } from 'vitest'
import { openTestContainer } from '../../testing/testContainer.ts'
import { openMemo } from '../../testing/testMemo.ts'
import { classifyCustomBlotHtml } from './classifyCustomBlotHtml.ts'

const host = openTestContainer({ _name: 'memo' })
afterEach(() => {
  document.body.replaceChildren()
  vi.restoreAllMocks()
})

/** The message as it stands in a memo. */
function show(html: string): HTMLElement {
  const memo = openMemo()
  memo.commands.setContent({ type: 'doc', content: [{ type: 'customBlot', attrs: { html } }] })
  return memo.view.dom.querySelector('.node-customBlot')!
}

test('a message runs nothing, leads nowhere by itself and hides nothing of the page', async () => {
  const run = vi.fn()
  Object.assign(window, { run })
  const card = show(`
    <iframe srcdoc="<script>parent.run()</script>"></iframe><img src="x:" onerror="run()">
    <svg onload="run()"><a xlink:href="javascript:run()"><text>x</text></a></svg>
    <form action="https://evil.example"><button>Send</button></form><video autoplay src="https://evil.example/a"></video>
    <div ref="crash" key="crash" style="position: fixed; inset: 0; color: red">cover</div>
    <a href="javascript:run()">link</a><base href="https://evil.example/">`)
  expect(card.querySelector('iframe, svg a, form, video, base, button, [onerror], [ref]')).toBeNull()
  card.querySelector<HTMLElement>('a')?.click()
  await new Promise(requestAnimationFrame)
  expect(run).not.toHaveBeenCalled()
  expect(getComputedStyle(card).contain).toBe('content')
  expect(card.querySelector<HTMLElement>('div')!.style.color).toBe('red')
})

test('its media become cards, those that lack something stay as they are, and taps reach the host', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const card = show(`
    <span class="is-audio" id="v"><i class="audio-btn" src="https://a.example/v.amr"></i><i class="time"> 0:05 </i></span>
    <span class="is-audio">no button</span>
    <div class="is-video" data-id="f" data-src="https://a.example/f.mp4" style="background-image:url('https://a.example/f.jpg')"></div>
    <div class="is-output-card" data-output-msgid="o" data-output-templatename="Report"></div>
    <div class="is-file" id="d" src="https://a.example/d.pdf" data-type="5">d.pdf</div>`)
  expect(card.querySelector('.audio-card time')?.textContent).toBe('0:05')
  expect(card.querySelector('.is-audio')?.textContent).toBe('no button')
  expect(card.querySelector('.card-title')?.textContent).toBe('Report')
  for (const selector of ['.is-video', '.card-title', '.is-file'])
    card.querySelector<HTMLElement>(selector)!.click()
  expect(host.emitted.slice(-3).map(({ event, payload }) => [event, payload])).toMatchObject([
    [
      'editor.media.preview',
      {
        type: 3,
        mediaList: [{ url: 'https://a.example/f.mp4', thumbnailUrl: 'https://a.example/f.jpg', fileId: 'f' }],
      },
    ],
    ['editor.card.preview', { msgId: 'o', templateName: 'Report', outputId: 'o' }],
    ['editor.file.preview', { fileId: 'd', url: 'https://a.example/d.pdf', type: '5' }],
  ])
})

test.each([
  ['<i class="is-audio"></i>', 'audioBlot'],
  ['&lt;i CLASS=&apos;x is-file&apos;&gt;', 'fileCard'],
  ['<i class="is-audio"></i><i class="is-video"></i>', 'mixed'],
  ['<i class="is-audio is-history"></i><i class="is-video"></i>', 'history'],
  ['is-audio', 'customBlot'],
])('%s is a message of the kind %s', (html, kind) => {
  expect(classifyCustomBlotHtml({ html })).toBe(kind)
})
