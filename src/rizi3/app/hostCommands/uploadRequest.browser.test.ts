import '../features.ts'
import { Editor, Node } from '@tiptap/core'
import { afterEach, expect, test, vi } from 'vitest'
import { EditorExtensionKit } from '../../kits/documentKit.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { openTestContainer } from '../../testing/testContainer.ts'
import { listenForUploadRequests } from './uploadRequest.ts'

const host = openTestContainer({ _name: 'memo' })
const end = listenForUploadRequests()
afterEach(() => {
  end()
  vi.restoreAllMocks()
})

/** Stands in for the block that uploads. */
const ImageUpload = Node.create({
  name: 'imageUpload',
  group: 'block',
  atom: true,
  addAttributes: () => ({ accept: {}, limit: {}, maxSize: {}, nodeId: {} }),
  renderHTML: () => ['div', { class: 'richkit-image-upload-previews' }],
})

test('the host begins one upload at a time, and none where nobody may write', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const editor = new Editor({ extensions: [...EditorExtensionKit(), ImageUpload], editable: false })
  useEditorStore.setState({ editor })
  const uploads = () => editor.getJSON().content!.filter(block => block.type === 'imageUpload')
  host.send('HostRequestUpload', { limit: 0 })
  expect(uploads()).toEqual([])

  editor.setEditable(true)
  host.send('HostRequestUpload', { limit: 0, _source: 'another' })
  host.send('HostRequestUpload', { limit: 0, _source: 'memo' })
  host.send('HostRequestUpload', { limit: 5 })
  const nodeId = expect.stringMatching(/./)
  expect(uploads().map(({ attrs }) => attrs)).toEqual([{ accept: '', limit: 1, maxSize: 2 ** 30, nodeId }])
})
