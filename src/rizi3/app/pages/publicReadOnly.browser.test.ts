import '../features.ts'
import { Editor } from '@tiptap/core'
import { expect, test } from 'vitest'
import * as Y from 'yjs'
import { sharedDocumentBinding } from '../../collab/binding/sharedDocumentBinding.ts'
import { EditorExtensionKit } from '../../kits/documentKit.ts'
import { publicReadOnlyExtensions } from './publicReadOnly.ts'

test('a public memo shows every kind of content, and changes only with the shared document', () => {
  const memo = new Y.Doc()
  const write = (text: string) => {
    const paragraph = new Y.XmlElement('paragraph')
    paragraph.insert(0, [new Y.XmlText(text)])
    memo.getXmlFragment('default').push([paragraph])
  }
  write('One')
  const kit = EditorExtensionKit({ undoRedo: false, isPreview: true })
  const editor = new Editor({
    editable: false,
    element: document.createElement('div'),
    extensions: [...publicReadOnlyExtensions(kit), sharedDocumentBinding(memo)],
  })
  const whole = new Editor({ element: null, extensions: kit })
  expect(Object.keys(editor.schema.nodes)).toEqual(Object.keys(whole.schema.nodes))
  expect(Object.keys(editor.schema.marks)).toEqual(Object.keys(whole.schema.marks))

  editor.commands.insertContent('Mine')
  write('Two')
  expect(editor.getText({ blockSeparator: ' ' })).toBe('One Two')
  for (const each of [editor, whole]) each.destroy()
})
