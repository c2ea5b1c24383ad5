import './features.ts'
import { getSchema } from '@tiptap/core'
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import { samples } from '../../../devhost/content/samples.ts'
import { contentAs, loadMarkdown } from '../editing/content/contentAs.ts'
import type { ContentNode } from '../editing/content/sample.ts'
import { EditorExtensionKit } from '../kits/documentKit.ts'
import { openSharedMemo } from '../testing/testMemo.ts'

const schema = getSchema(EditorExtensionKit())
const content = samples.flatMap(sample => sample.content)
const attributesOf = (name: string) => Object.keys(schema.nodes[name].spec.attrs ?? {})

const VALUES: Record<string, () => unknown> = {
  null: () => null,
  'a number': () => 42,
  'not a number': () => Number.NaN,
  'a huge negative number': () => -1e17,
  'an object': () => ({ type: 'doc' }),
  'a list': () => [null, 1, 'a'],
  'a Y.Map': () => new Y.Map([['type', 'doc']]),
  markup: () => '<img src=x onerror="alert(1)">"\'</div>',
  'a long text': () => 'long '.repeat(2000),
}

beforeAll(loadMarkdown)

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

const holds = ({ type, content = [] }: ContentNode, name: string): boolean =>
  type === name || content.some(child => holds(child, name))

test.each(Object.keys(schema.nodes).filter(name => attributesOf(name).length))(
  'a memo whose %s has attributes of the wrong kind opens, keeps what is written, and is copied and exported',
  name => {
    vi.useFakeTimers()
    const errors = vi.spyOn(console, 'error')
    const block = content.find(each => holds(each, name))!
    for (const [kind, value] of Object.entries(VALUES)) {
      const { editors, copies, synchronise } = openSharedMemo(2)
      const [faulty, editor] = editors
      // A block for each attribute.
      const line = { type: 'paragraph' }
      const blocks = [line, ...attributesOf(name).map(() => block), line]
      faulty.commands.setContent({ type: 'doc', content: blocks } as never)
      vi.runOnlyPendingTimers()
      synchronise()
      const memo = copies[0].getXmlFragment('default')
      for (const [at, attribute] of attributesOf(name).entries()) {
        const isWanted = (type: unknown) => type instanceof Y.XmlElement && type.nodeName === name
        const [element] = [memo.get(at + 1) as Y.XmlElement].flatMap(top =>
          isWanted(top) ? [top] : [...top.createTreeWalker(isWanted)],
        )
        ;(element as Y.XmlElement).setAttribute(attribute, value() as string)
      }
      synchronise()
      expect(editor.state.doc.childCount, kind).toBe(blocks.length)

      const end = editor.state.doc.content.size - 1
      editor.chain().setTextSelection(end).insertContent('a word').run()
      vi.advanceTimersByTime(2000)
      expect(copies[1].getXmlFragment('default').toString(), kind).toContain('a word')
      editor.commands.selectAll()
      const { dom } = editor.view.serializeForClipboard(editor.state.selection.content())
      for (const output of [dom.innerHTML, editor.getHTML(), contentAs(editor, 'markdown')])
        expect(output, kind).toContain('a word')
      for (const each of editors) each.destroy()
      document.body.replaceChildren()
    }
    expect(errors).not.toHaveBeenCalled()
  },
)
