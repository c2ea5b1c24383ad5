import './features.ts'
import { type Extensions, getSchema, type JSONContent } from '@tiptap/core'
import { afterEach, beforeAll, describe, expect, test, vi } from 'vitest'
import { samples } from '../../../devhost/content/samples.ts'
import { LINE_TYPES } from '../collab/binding/insertionsToUndo.ts'
import { findAction } from '../editing/actions.ts'
import { blockType, blockTypes } from '../editing/blockTypes.ts'
import { cleanOutsideHtml } from '../editing/content/cleanOutsideHtml.ts'
import { contentAs, loadMarkdown } from '../editing/content/contentAs.ts'
import type { ContentNode } from '../editing/content/sample.ts'
import { DisplayExtensionKit } from '../kits/displayKit.ts'
import { EditorExtensionKit } from '../kits/documentKit.ts'
import { openMemo, openSharedMemo } from '../testing/testMemo.ts'
import { sections, seen } from '../testing/testSections.ts'
import { exportEditorHtml } from '../tools/export/exportHtml.ts'
import { createPageEditor } from './editor/createPageEditor.ts'

const schema = getSchema(EditorExtensionKit())
const content = samples.flatMap(sample => sample.content)

beforeAll(loadMarkdown)

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

test.each(Object.keys(schema.marks))('the sample memo shows the mark %s', name => {
  expect(content.some(block => holds(block, name))).toBe(true)
})

test('an export shows all that is written in the sample memo', async () => {
  const editor = openMemo()
  editor.commands.setContent({ type: 'doc', content: content as JSONContent[] })
  editor.view.dom.parentElement!.className = 'memo-page'
  const result = await exportEditorHtml()
  if (!result.ok) throw result.error
  const { textContent } = new DOMParser().parseFromString(result.html, 'text/html').body
  editor.state.doc.descendants(({ text }) => {
    if (text) expect(textContent).toContain(text)
  })
})

test('a folded section hides every kind of block', () => {
  const editor = openMemo(sections('1 A'))
  editor.commands.insertContentAt(3, content.filter(({ type }) => type !== 'heading') as JSONContent[])
  expect(seen(editor).length).toBeGreaterThan(10)
  editor.view.dom.querySelector<HTMLElement>('.richkit-heading-fold')!.click()
  expect(seen(editor)).toHaveLength(1)
})

test('every block says what it is, in `blocks` of its feature', () => {
  const blocks = Object.values(schema.nodes).filter(type => type.isBlock && type.name !== 'doc')
  for (const { name } of blocks) expect(blockType(name), name).toBeDefined()
  for (const [name, { insertedBy }] of blockTypes())
    if (insertedBy) expect(findAction(insertedBy), name).toBeDefined()
})

test('undo knows every type of text block', () => {
  const types = Object.values(schema.nodes).filter(type => type.isTextblock)
  expect(types.map(({ name }) => name).sort()).toEqual(LINE_TYPES.toSorted())
})

describe.each(Object.keys(schema.nodes).filter(name => name !== 'doc' && name !== 'text'))('%s', name => {
  const sample = samples.find(({ nodes }) => nodes && name in nodes)
  const { markdown, except = {} } = sample?.nodes?.[name] ?? { markdown: null }
  const block = sample?.content.find(each => holds(each, name))

  test("has a row in `nodes` of its feature's sample.ts, and a block in its `content`", () => {
    expect(sample).toBeDefined()
    expect(block).toBeDefined()
  })
  if (!block) return
  const memo: JSONContent = { type: 'doc', content: [block as JSONContent] }

  test('reaches a colleague, and a reader writes nothing, whatever they press', () => {
    vi.useFakeTimers()
    const { editors, copies, synchronise } = openSharedMemo(2)
    const [writer, reader] = editors
    reader.setEditable(false)
    writer.commands.setContent(memo)
    vi.runOnlyPendingTimers()
    synchronise()
    expect(holds(reader.getJSON(), name)).toBe(true)
    expect(reader.getJSON()).toEqual(writer.getJSON())
    const written = vi.fn()
    copies[1].on('update', written)
    for (const control of reader.view.dom.querySelectorAll<HTMLElement>('button, input')) control.click()
    vi.advanceTimersByTime(60_000)
    expect(written).not.toHaveBeenCalled()
  })

  test('comes back from HTML and from the clipboard as it was', () => {
    const editor = openMemo()
    editor.commands.setContent(memo)
    const before = withoutIds(editor.getJSON())
    if (!except.html)
      expect(withoutIds(openMemo(cleanOutsideHtml(editor.getHTML())).getJSON())).toEqual(before)
    if (except.clipboard) return
    editor.commands.selectAll()
    const { dom } = editor.view.serializeForClipboard(editor.state.selection.content())
    const target = openMemo()
    target.view.pasteHTML(dom.innerHTML)
    expect(withoutIds(target.getJSON()).content).toEqual(expect.arrayContaining(before.content ?? []))
  })

  test('has its Markdown form', () => {
    const editor = openMemo()
    editor.commands.setContent(memo)
    if (markdown === null) expect(contentAs(editor, 'markdown').trim()).toBe('')
    else expect(contentAs(editor, 'markdown')).toContain(markdown)
  })

  test.each<[string, Extensions]>([
    ['displayed memo', DisplayExtensionKit()],
    ['preview', EditorExtensionKit({ isPreview: true })],
  ])('is drawn in a %s', (_kit, extensions) => {
    const element = document.body.appendChild(document.createElement('div'))
    const editor = createPageEditor({
      element,
      extensions,
      content: memo,
      editable: false,
      enableContentCheck: true,
    })
    expect(holds(editor.getJSON(), name)).toBe(true)
    editor.state.doc.descendants(({ text }) => {
      if (text) expect(editor.view.dom.textContent).toContain(text)
    })
  })
})

function holds(node: ContentNode | JSONContent, type: string): boolean {
  const { marks = [], content = [] } = node as JSONContent
  return (
    node.type === type || marks.some(mark => mark.type === type) || content.some(each => holds(each, type))
  )
}

function withoutIds(memo: JSONContent): JSONContent {
  return JSON.parse(JSON.stringify(memo, (key, value) => (key === 'id' ? undefined : value)))
}
