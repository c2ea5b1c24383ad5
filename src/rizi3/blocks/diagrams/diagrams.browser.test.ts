import { afterEach, expect, test, vi } from 'vitest'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { sanitizeDiagramSvg } from './picture/sanitizeDiagramSvg.ts'
import {
  hydrateCodeDiagramSlice,
  readCodeDiagramSidecar,
  seedCodeDiagramSidecar,
  sidecarOf,
  writeCodeDiagramSidecar,
} from './source/sidecar.ts'

afterEach(() => document.body.replaceChildren())

const typesIn = (memo: ReturnType<typeof openMemo>) => {
  const types: string[] = []
  memo.state.doc.descendants(node => void types.push(node.type.name))
  return types
}

test('what a renderer drew runs nothing, loads nothing and keeps its links', () => {
  const run = vi.fn()
  Object.assign(window, { run })
  const svg =
    sanitizeDiagramSvg(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9" style="--_a:url(https://evil.example/1);color:red">
    <script>run()</script><set attributeName="href" to="javascript:run()"/><foreignObject><iframe src="x:"></iframe></foreignObject>
    <style>@import url(https://evil.example/2);</style>
    <image href="https://evil.example/3"/><image href="data:image/png;base64,AA"/>
    <rect fill="url(#a)" stroke="url(https://evil.example/4)" onclick="run()"/>
    <a href="javascript:run()"><text>a</text></a><a href="https://example.com/b" target="_blank"><text>b&#160;c</text></a></svg>`)
  const drawing = new DOMParser().parseFromString(svg, 'image/svg+xml')
  expect(drawing.querySelector('parsererror, script, set, iframe, style, [onclick]')).toBeNull()
  expect(svg).not.toMatch(/evil|javascript/)
  expect(drawing.querySelector('rect')?.getAttribute('fill')).toBe('url(#a)')
  expect(
    drawing.querySelector('image[href^="data:"], a[target][href="https://example.com/b"]'),
  ).not.toBeNull()
  expect(sanitizeDiagramSvg('no picture')).toBe('')
  expect(run).not.toHaveBeenCalled()
})

test('tables take no diagrams', () => {
  const memo = openMemo('<table><tbody><tr><td><p>a</p></td></tr></tbody></table><p>b</p>')
  memo.commands.setTextSelection(5)
  expect(memo.commands.insertCodeDiagram()).toBe(false)
  const diagram = memo.schema.nodes.codeDiagram.create({ src: 'x' })
  memo.view.pasteHTML('<p>c</p><div data-type="codeDiagram" data-diagram-src="x"></div>')
  memo.view.dispatch(memo.state.tr.insert(4, diagram))
  expect(typesIn(memo)).not.toContain('codeDiagram')
  memo.commands.setTextSelection(memo.state.doc.content.size - 1)
  expect(memo.commands.insertCodeDiagram({ languageType: 'plantuml' })).toBe(true)
  expect(typesIn(memo)).toContain('codeDiagram')
})

test('two people write in one source, and a copy takes it along', () => {
  const { editors, copies, synchronise } = openSharedMemo(2, '<p></p>')
  const [one] = editors
  const data = { languageType: 'mermaid', lastEditTime: 1 }
  one.commands.insertCodeDiagram({ src: 'old' })
  const { id } = one.state.doc.children.find(({ type }) => type.name === 'codeDiagram')!.attrs
  writeCodeDiagramSidecar(copies[0], id, { ...data, src: 'A 😀 B' })
  synchronise()
  writeCodeDiagramSidecar(copies[0], id, { ...data, src: 'first A 😁 B' })
  writeCodeDiagramSidecar(copies[1], id, { ...data, src: 'A 😀 B last' })
  synchronise()
  for (const copy of copies) expect(readCodeDiagramSidecar(copy, id)?.src).toBe('first A 😁 B last')
  const slice = hydrateCodeDiagramSlice(one, one.state.doc.slice(0, one.state.doc.content.size))
  expect(JSON.stringify(slice)).toContain('first A 😁 B last')
  expect(one.view.serializeForClipboard(slice).dom.innerHTML).toContain('first A 😁 B last')
})

test.each([
  ['an empty source', null, ''],
  ['a source in the older form', { src: 'A', languageType: 'mermaid', lastEditTime: 1 }, 'A'],
])('the first changes that two people make to %s at once both stay', (_name, entry, src) => {
  const { copies, synchronise } = openSharedMemo(2)
  if (entry) sidecarOf(copies[0]).set('diagram', entry)
  synchronise()
  const data = { src, languageType: 'mermaid', lastEditTime: 1 }
  for (const [at, copy] of copies.entries()) {
    seedCodeDiagramSidecar(copy, 'diagram', data)
    writeCodeDiagramSidecar(copy, 'diagram', { ...data, src: ['one ', 'two '][at] + src })
  }
  synchronise()
  for (const copy of copies)
    expect(readCodeDiagramSidecar(copy, 'diagram')?.src).toMatch(/^(one two|two one) A?$/)
})
