import { Schema } from '@tiptap/pm/model'
import { expect, test } from 'vitest'
import * as Y from 'yjs'
import { refitSharedContent } from './refitSharedContent.ts'

const schemaWith = (attrs: Record<string, { default: unknown }>) =>
  new Schema({
    nodes: {
      doc: { content: 'cell+' },
      cell: { content: 'paragraph+' },
      paragraph: { content: 'text*', attrs },
      text: {},
    },
  })

test('two builds whose paragraphs have different attributes repair an emptied cell alike', () => {
  const [older, newer] = [new Y.Doc(), new Y.Doc()]
  const contents = [older, newer].map(yDoc => yDoc.getXmlFragment('default'))
  contents[0].insert(0, [new Y.XmlElement('cell')])
  Y.applyUpdate(newer, Y.encodeStateAsUpdate(older))
  refitSharedContent(contents[0], schemaWith({ indent: { default: 0 } }))
  refitSharedContent(contents[1], schemaWith({ mood: { default: 'calm' }, indent: { default: 0 } }))
  Y.applyUpdate(newer, Y.encodeStateAsUpdate(older))
  Y.applyUpdate(older, Y.encodeStateAsUpdate(newer))
  for (const content of contents) expect(content.toString()).toBe('<cell><paragraph></paragraph></cell>')
})
