import { createElement } from 'react'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { openMemo } from '../../testing/testMemo.ts'
import { cleanMap } from './cleanMap.ts'
import { cropMindMapPreview } from './cropMindMapPreview.ts'
import { MindMapEditor } from './MindMapEditor.tsx'
import { mapMarkdown } from './mapData.ts'
import { useMindMapEditor } from './mindMapEditing.ts'
import { saveMindMap } from './saveMindMap.ts'
import { drawPreview, openWidget } from './widget.ts'

afterEach(() => {
  vi.restoreAllMocks()
  useMindMapEditor.setState({ map: null })
  document.body.replaceChildren()
})

test.each([
  ['a line break is a space', { topic: 'one \n  two' }, '- one two'],
  ['brackets are escaped', { topic: '[x]' }, '- \\[x\\]'],
  ['no text', { topic: ' ' }, '- (untitled)'],
  [
    'a link',
    { topic: 'a', hyperLink: ' https://example.com/a (b) ' },
    '- [a](https://example.com/a%20%28b%29)',
  ],
  [
    'topics below',
    { topic: 'a', children: [{ topic: 'b', children: [{ topic: 'c' }] }] },
    '- a\n  - b\n    - c',
  ],
])('in Markdown, %s', (_name, topic, markdown) => expect(mapMarkdown(topic)).toBe(markdown))

test('the picture is cropped to the drawing', () => {
  const svg = (x: number) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="900" height="900" style="top:0"><rect x="${x}" y="100" width="50" height="30"/></svg>`
  expect(cropMindMapPreview(svg(5))).toContain('width="90" height="70" viewBox="0 80 90 70"')
  expect(cropMindMapPreview(svg(100))).not.toContain('style')
  expect(cropMindMapPreview('<svg')).toBe('<svg')
})

test('the card of a large map is no higher than its picture', async () => {
  const memo = openMemo()
  const preview = '<svg xmlns="http://www.w3.org/2000/svg" width="800" height="2000"/>'
  const nodeData = { children: Array.from({ length: 20 }, () => ({ topic: 'a' })) }
  memo.commands.setContent([{ type: 'mindMap', attrs: { data: { nodeData }, preview } }])
  const picture = memo.view.dom.querySelector<HTMLImageElement>('.mind-map-preview img')!
  await picture.decode()
  const { clientHeight } = picture.parentElement!
  expect(clientHeight - picture.clientHeight).toBe(24)
})

const hostile = {
  nodeData: {
    id: 'root',
    topic: '<img src="x:" onerror="run()">',
    hyperLink: 'javascript:run()',
    dangerouslySetInnerHTML: '<img src="x:" onerror="run()">',
    style: { background: 'url(https://evil.example/a.png)', color: 'red' },
    image: { url: 'https://example.com/photo.png', width: 1, height: 1 },
    tags: ['<img src="x:" onerror="run()">'],
    icons: ['<img src="x:" onerror="run()">'],
    children: [
      {
        id: 'b',
        topic: 'b\n<img src="x:" onerror="run()">',
        image: { url: 'file:///etc/passwd', width: 1, height: 1 },
      },
    ],
  },
  arrows: [
    {
      id: 'a',
      label: '<img src="x:" onerror="run()">',
      from: 'root',
      to: 'b',
      delta1: { x: 1, y: 1 },
      delta2: { x: 1, y: 1 },
    },
  ],
  summaries: [{ id: 's', text: '<img src="x:" onerror="run()">', parent: 'root', start: 0, end: 0 }],
  theme: { name: 'a', palette: ['red'], cssVar: { '--bgcolor': 'url(https://evil.example/b.png)' } },
}

test('a map loads pictures of topics and nothing else, and runs nothing', async () => {
  const run = vi.fn()
  Object.assign(window, { run })
  const place = document.body.appendChild(document.createElement('div'))
  const { widget, end } = openWidget(place, hostile, false)
  const addresses = [...place.querySelectorAll('img, a')].map(element => element.outerHTML)
  expect(addresses).toHaveLength(1)
  expect(addresses[0]).toContain('https://example.com/photo.png')
  expect(place.innerHTML).not.toContain('evil.example')
  expect(place.textContent).toContain('<img src="x:" onerror="run()">')
  const picture = new DOMParser().parseFromString(await drawPreview(widget), 'image/svg+xml')
  expect(picture.querySelector('parsererror, [onerror]')).toBeNull()
  end()
  expect(run).not.toHaveBeenCalled()
  expect(cleanMap(hostile).nodeData?.topic).toBe(hostile.nodeData.topic)
})

test('the picture shows all words of a map', async () => {
  const place = document.body.appendChild(document.createElement('div'))
  const topics = ['one\ntwo', 'a topic of many words '.repeat(9)]
  const delta = { x: 9, y: 9 }
  const map = {
    nodeData: { id: 'root', topic: 'root', children: topics.map((topic, at) => ({ id: `${at}`, topic })) },
    arrows: [{ id: 'a', label: 'needs', from: '0', to: '1', delta1: delta, delta2: delta }],
    summaries: [{ id: 's', label: 'both', parent: 'root', start: 0, end: 1 }],
  }
  const { widget, end } = openWidget(place, map, false)
  place.innerHTML = await drawPreview(widget)
  end()
  expect(place.textContent).toMatch(/needs.*both/)
  for (const text of place.querySelectorAll('foreignObject > div'))
    expect(text.scrollWidth, text.textContent!).toBe(text.clientWidth)
})

test('tags that look like styles stay, and styles of tags are cleaned', () => {
  const tags = ['image (new)', 'C:\\dir', { text: 'url(x)', style: { color: 'red', background: 'url(x)' } }]
  expect(cleanMap({ nodeData: { tags } })).toEqual({
    nodeData: { tags: [tags[0], tags[1], { text: 'url(x)', style: { color: 'red' } }] },
  })
})

test('a saved map finds its block by id, in one step that can be undone', () => {
  const memo = openMemo('<p>a</p>')
  memo.commands.insertMindMap()
  const find = () => {
    const node = memo.state.doc.children.find(({ type }) => type.name === 'mindMap')
    return node!.attrs
  }
  const { id, data, preview } = find()
  const map = { editor: memo, id, data, isReadOnly: false }
  memo.commands.insertContentAt(0, '<p>before</p>')
  saveMindMap(map, { before: data, now: { nodeData: { topic: 'x', children: [{ topic: 'y' }] } } })
  expect(find()).toMatchObject({ nodeCount: 2, preview, data: { nodeData: { topic: 'x' } } })
  memo.setEditable(false)
  saveMindMap(map, { before: data, now: {} })
  expect(find().nodeCount).toBe(2)
})

test('a map that somebody removes while it is open comes back once with what was changed', () => {
  const memo = openMemo('<p>a</p>')
  memo.commands.insertMindMap()
  const maps = () => memo.state.doc.children.filter(({ type }) => type.name === 'mindMap')
  const { id, data } = maps()[0].attrs
  memo.commands.setContent('<p>a</p>')
  const map = { editor: memo, id, data, isReadOnly: false }
  const x = { nodeData: { topic: 'x' } }
  saveMindMap(map, { before: data, now: x })
  saveMindMap(map, { before: x, now: { nodeData: { topic: 'y' } } })
  expect(maps().map(({ attrs }) => attrs)).toMatchObject([{ id, data: { nodeData: { topic: 'y' } } }])
})

test('in the window of a map, keys act on its topics', async () => {
  const { unmount } = await render(createElement(MindMapEditor))
  const memo = openMemo()
  const data = { nodeData: { id: 'root', topic: 'Asia', children: [{ id: 'a', topic: 'Korea' }] } }
  memo.commands.setContent([{ type: 'mindMap', attrs: { id: 'map', data } }])
  memo.chain().focus().setNodeSelection(0).run()
  useMindMapEditor.setState({ map: { editor: memo, id: 'map', data, isReadOnly: false } })
  const topic = page.getByText('Korea')
  const cut = () => userEvent.keyboard('{ControlOrMeta>}x{/ControlOrMeta}')
  for (const remove of [cut, () => page.getByRole('button', { name: 'Delete' }).click()]) {
    // The topic around the text takes the click.
    await topic.click({ force: true })
    await remove()
    expect(topic.query()).toBeNull()
    expect(memo.state.doc.firstChild!.type.name).toBe('mindMap')
    await userEvent.keyboard('{ControlOrMeta>}z{/ControlOrMeta}')
    expect(topic.query()).not.toBeNull()
  }
  await unmount()
})

test('the card says when the map was edited, also in a page that stays open', () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const attrs = { data: { nodeData: { topic: 'a' } }, lastEditTime: Date.now() }
  const memo = openMemo()
  memo.commands.setContent([{ type: 'mindMap', attrs }])
  const footer = () => memo.view.dom.querySelector('.mind-map-card footer')!.textContent
  expect(footer()).toContain('Just now')
  vi.advanceTimersByTime(10 * 60_000)
  expect(footer()).toContain('10 minutes ago')
})
