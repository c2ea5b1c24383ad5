import { getSchema } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import StarterKit from '@tiptap/starter-kit'
import { ySyncPlugin, yUndoPlugin } from '@tiptap/y-tiptap'
import fc from 'fast-check'
import { expect, test } from 'vitest'
import * as Y from 'yjs'
import { appendContent } from '../../../../devhost/services/collaboration/content.ts'
import { randomRuns } from '../../../common/testing/randomRuns.ts'
import { createHeadlessEditor } from '../../testing/headlessEditor.ts'
import { bindingPlugins } from './sharedDocumentBinding.ts'

const schema = getSchema([StarterKit])

/** A memo of numbered lines with an editor, and what its user and a colleague can do there. */
function openLines(isPublished: boolean) {
  const yDoc = new Y.Doc()
  yDoc.clientID = 1
  const lines = Array.from({ length: 8 }, (_, line) => ({ type: 'text', text: `line ${line}` }))
  const seed = new Y.Doc()
  seed.clientID = 2
  appendContent(
    seed,
    lines.map(text => ({ type: 'paragraph', content: [text] })),
  )
  Y.applyUpdate(yDoc, Y.encodeStateAsUpdate(seed))
  const published = () => [ySyncPlugin(yDoc.getXmlFragment('default')), yUndoPlugin()]
  const editor = createHeadlessEditor(schema, isPublished ? published() : bindingPlugins(yDoc, schema))

  const startOf = (doc: Node, index: number) =>
    doc.children.slice(0, index).reduce((size, node) => size + node.nodeSize, 0)
  function change(kind: string, from: number, count: number) {
    const { tr, doc } = editor.state
    const first = from % doc.childCount
    const blocks = doc.children.slice(first, first + count)
    const start = startOf(doc, first)
    const end = startOf(doc, first + blocks.length)
    if (kind === 'type') tr.insertText('x', start + 1)
    if (kind === 'split') tr.split(start + 1 + Math.min(count, doc.child(first).content.size))
    if (kind === 'repeat')
      tr.insert(
        end,
        blocks.map(block => schema.nodeFromJSON(block.toJSON())),
      )
    if (kind === 'delete' || kind === 'move') tr.delete(start, end)
    if (kind === 'move') tr.insert(startOf(tr.doc, (first + 2) % (tr.doc.childCount + 1)), blocks)
    if (kind !== 'colleague') return editor.dispatch(tr)
    // What two people insert in one place at once may stand in another order than y-tiptap would give it.
    Y.applyUpdate(seed, Y.encodeStateAsUpdate(yDoc))
    const memo = seed.getXmlFragment('default')
    const line = memo.get(from % memo.length) as Y.XmlElement
    if (count > 1) (line.get(0) as Y.XmlText | undefined)?.insert(0, 'y')
    else memo.insert(from % memo.length, [line.clone()])
    Y.applyUpdate(yDoc, Y.encodeStateAsUpdate(seed), 'colleague')
  }
  return { yDoc, editor, change }
}

const itemsOf = (yDoc: Y.Doc) =>
  yDoc
    .getXmlFragment('default')
    .toArray()
    .map(line => `${line._item?.id.client}.${line._item?.id.clock} ${line.toString()}`)

test('writes the very items that y-tiptap writes when it compares the whole memo', () => {
  const kinds = fc.constantFrom('type', 'split', 'repeat', 'delete', 'move', 'colleague')
  const changes = fc.array(fc.tuple(kinds, fc.nat(12), fc.integer({ min: 1, max: 3 })), {
    size: 'max',
    maxLength: 12,
  })
  const sameItems = fc.property(changes, all => {
    const [ours, published] = [openLines(false), openLines(true)]
    for (const each of all) {
      ours.change(...each)
      published.change(...each)
      expect(itemsOf(ours.yDoc)).toEqual(itemsOf(published.yDoc))
    }
    ours.editor.destroy()
    published.editor.destroy()
  })
  fc.assert(sameItems, randomRuns(200))
})
