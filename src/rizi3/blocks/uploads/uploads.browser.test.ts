/*
 * Checks in a browser how placeholders come, turn into files and go, with a test container
 * speaking for the host. Messages sent through it reach the uploads, which then change the memo in
 * a later microtask, so the tests poll or wait before they look. The map of uploads belongs to the
 * module and outlives each memo and test, which is why every placeholder written by hand has a
 * node id of its own.
 */
import { GapCursor } from '@tiptap/pm/gapcursor'
import { createElement, createRef } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { applyAwarenessUpdate, encodeAwarenessUpdate, removeAwarenessStates } from 'y-protocols/awareness'
import { MemoContent } from '../../app/layout/MemoContent.tsx'
import { startUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { openTestContainer } from '../../testing/testContainer.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { uploads as feature } from './feature.ts'
import { type PlaceholderAttributes, placeholderUpload } from './placeholderUploads.ts'

const host = openTestContainer({ _name: 'memo' })

afterEach(() => {
  document.body.replaceChildren()
  vi.restoreAllMocks()
})

type Memo = ReturnType<typeof openMemo>

const blocks = (memo: Memo) => memo.getJSON().content!.map(({ type }) => type)
const uploadsIn = (memo: Memo) =>
  memo
    .getJSON()
    .content!.filter(({ type }) => type === 'imageUpload')
    .map(({ attrs }) => attrs as PlaceholderAttributes)

/** What the host says of a file under a node id. */
function report(nodeId: string, fileId: string, status?: string, url = `https://files.orvik.com/${fileId}`) {
  // Without a status the file is still on its way; with one it has ended, well or badly.
  const name = status ? 'HostFileUploadResult' : 'HostFileUploadProgress'
  host.send(name, {
    nodeId,
    fileId,
    progress: 50,
    fileName: fileId,
    fileSize: 9,
    ...(status && { status, url }),
  })
}

test('the host begins one upload at a time, and none where nobody may write', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const memo = openMemo()
  const end = feature.companions!.uploadRequest({ editor: memo, yDoc: null as never })
  memo.setEditable(false)
  host.send('HostRequestUpload', { limit: 0 })
  expect(uploadsIn(memo)).toEqual([])
  memo.setEditable(true)
  host.send('HostRequestUpload', { limit: 0, _source: 'another' })
  host.send('HostRequestUpload', { limit: 0, _source: 'memo' })
  const [{ nodeId, ...attributes }] = uploadsIn(memo)
  // The command itself would keep a limit of 0, so the 1 is settled before it is called. The id is
  // random and therefore split off above.
  expect(attributes).toMatchObject({ accept: '', limit: 1, maxSize: 2 ** 30 })
  // The next letter goes below, not in its place.
  memo.commands.insertContent('next')
  // Also shows that the requests together have left one placeholder, not two.
  expect(blocks(memo)).toEqual(['imageUpload', 'paragraph'])
  end()
})

test('whoever chooses no file finds the memo as it was, with what a colleague has added', async () => {
  const fields: HTMLInputElement[] = []
  // Opens no dialog but keeps the field, so that the test can send it the `cancel` event.
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    fields.push(this)
  })
  const { editors, synchronise } = openSharedMemo(2, '<p>above</p><p>below</p>')
  const [anna, mei] = editors
  const end = feature.companions!.uploadRequest({ editor: anna, yDoc: null as never })
  anna.commands.insertContentAt(1, 'right ')
  // "right above" has 11 characters, so its paragraph spans 0 to 13, and 13 lies between the two
  // paragraphs.
  anna.view.dispatch(anna.state.tr.setSelection(new GapCursor(anna.state.doc.resolve(13))))
  host.send('HostRequestUpload', {})
  synchronise()
  expect(blocks(mei)).toContain('imageUpload')
  mei.commands.insertContentAt(mei.state.doc.content.size - 1, ' it')
  synchronise()
  fields[0].dispatchEvent(new Event('cancel'))
  expect(anna.state.doc.toString()).toBe('doc(paragraph("right above"), paragraph("below it"))')
  // The gap is not restored as such: the caret ends up behind "right above", at 1 + 11.
  expect(anna.state.selection.from).toBe(12)
  // Dismissing clears the redo stack, or this would bring the empty placeholder back.
  anna.commands.redo()
  expect(uploadsIn(anna)).toEqual([])
  // The undo stack is kept, so this takes back "right ", the step before the placeholder, and
  // leaves the colleague's text alone.
  anna.commands.undo()
  expect(anna.state.doc.toString()).toBe('doc(paragraph("above"), paragraph("below it"))')
  end()
})

test('files take the place of their placeholder when all have ended, and go and come back with it', async () => {
  const { editors, synchronise } = openSharedMemo(2, '<p>above</p>')
  const [memo, colleague] = editors
  memo.commands.insertContentAt(7, [
    { type: 'imageUpload', attrs: { nodeId: 'two-files' } },
    { type: 'paragraph' },
  ])
  // Keeps the typing apart from the insertion, so that each can be undone alone.
  startUndoStep(memo.state)
  memo.commands.insertContentAt(1, 'typed ')
  startUndoStep(memo.state)
  memo.commands.insertContentAt(1, 'undone ')
  // Leaves a step to redo, which placing the files must not wipe out.
  memo.commands.undo()
  report('two-files', 'a.png')
  report('two-files', 'b.png', 'success')
  // Gives the queued `place` its turn. Otherwise the check below would pass before anything could
  // have been placed.
  await Promise.resolve()
  expect(blocks(memo)).toContain('imageUpload')
  report('two-files', 'a.png', 'success')
  await expect.poll(() => blocks(memo)).toEqual(['paragraph', 'image', 'image', 'paragraph'])
  // The placeholder is gone by now, so this one goes behind the last block that the upload has
  // become.
  report('two-files', 'late.png', 'success')
  const all = ['paragraph', 'image', 'image', 'image', 'paragraph']
  await expect.poll(() => blocks(memo)).toEqual(all)
  memo.commands.redo()
  expect(memo.getText()).toContain('undone typed above')

  // These two take back "undone " and "typed ". The files stay, as placing them is no step of its
  // own.
  memo.commands.undo()
  memo.commands.undo()
  expect(blocks(memo)).toEqual(all)
  expect(memo.getText()).not.toContain('typed')
  // Undoes the insertion of the placeholder, and the three pictures that stand for it go along.
  memo.commands.undo()
  synchronise()
  expect(blocks(colleague)).toEqual(['paragraph'])
  memo.commands.redo()
  memo.commands.redo()
  synchronise()
  expect(blocks(colleague)).toEqual(all)
  expect(colleague.getText()).toContain('typed above')
})

test('files that arrive while their placeholder is undone come back with it', async () => {
  const { editors } = openSharedMemo(1, '<p>above</p>')
  const [memo] = editors
  memo.commands.insertContentAt(7, [
    { type: 'imageUpload', attrs: { nodeId: 'undone' } },
    { type: 'paragraph' },
  ])
  memo.commands.undo()
  // The upload was registered when the placeholder was drawn and still listens, though the block
  // has left the document.
  report('undone', 'a.png', 'success')
  await Promise.resolve()
  expect(blocks(memo)).toEqual(['paragraph'])
  // The change to the document makes the plugin look again, and now it finds the placeholder.
  memo.commands.redo()
  await expect.poll(() => blocks(memo)).toEqual(['paragraph', 'image', 'paragraph'])
  memo.commands.undo()
  expect(blocks(memo)).toEqual(['paragraph'])
})

test('an upload waits while its placeholder is out of reach, and a failure stays in sight', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const memo = openMemo()
  const placeholder = { type: 'imageUpload', attrs: { nodeId: 'waits' } }
  memo.commands.setContent([placeholder, { type: 'paragraph' }])
  // `place` does nothing in an editor that cannot be edited, so the upload keeps its files.
  memo.setEditable(false)
  report('waits', 'a.png', 'success')
  report('waits', 'b.png', 'error')
  await Promise.resolve()
  expect(blocks(memo)).toEqual(['imageUpload', 'paragraph'])
  memo.destroy()
  // A new editor with the same node id finds the waiting upload in the module's map.
  const later = openMemo()
  later.commands.setContent([placeholder, { type: 'paragraph' }])
  // With one of two files failed, the picture goes in front of the placeholder, which stays to
  // show the failure.
  await expect.poll(() => blocks(later)).toEqual(['image', 'imageUpload', 'paragraph'])
})

test('what the host says of a file that was removed or placed changes nothing', async () => {
  const memo = openMemo()
  const nodeId = 'repeats'
  memo.commands.setContent([{ type: 'imageUpload', attrs: { nodeId } }, { type: 'paragraph' }])
  report(nodeId, 'removed.png')
  // The upload is known already, so this only looks it up, and the rejecting function is not used.
  placeholderUpload(uploadsIn(memo)[0], () => Promise.reject()).removeFileItem('removed.png')
  report(nodeId, 'removed.png')
  report(nodeId, 'removed.png', 'success')
  report(nodeId, 'placed.png', 'success')
  await expect.poll(() => blocks(memo)).toEqual(['image', 'paragraph'])
  // The file has left the list of the upload on being placed, and a repeated result must not add
  // it again.
  report(nodeId, 'placed.png', 'success')
  report(nodeId, 'last.png', 'success')
  await expect.poll(() => blocks(memo)).toEqual(['image', 'image', 'paragraph'])
  // The order shows that the later file went behind the earlier one.
  expect(memo.getJSON().content!.map(({ attrs }) => attrs!.alt)).toEqual(['placed', 'last', undefined])
})

test('nobody else can choose files for a placeholder or discard it while its uploader is present', async () => {
  const { editors, copies, synchronise } = openSharedMemo(2, '<p>above</p>')
  const [anna, mei] = editors
  mei.commands.setImageUploadNode()
  synchronise()
  const [here, there] = copies.map(awarenessOf)
  // Hands over the uploader's presence by hand, so that this page knows she is there.
  applyAwarenessUpdate(here, encodeAwarenessUpdate(there, [there.clientID]), 'server')
  const page = await render(createElement(MemoContent, { editor: anna, ref: createRef() }))
  await expect.element(page.getByText('Files will appear here')).toBeVisible()
  // Stands for the uploader leaving, after which the choice is open to others.
  removeAwarenessStates(here, [there.clientID], 'server')
  await expect.element(page.getByRole('button', { name: 'Choose files' })).toBeVisible()
})
