import type { Editor, JSONContent } from '@tiptap/core'
import { Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { afterEach, expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import { undoManagerOf } from '../../collab/binding/undoManager.ts'
import { documentAttachManager } from '../../collab/saving/documentAttachManager.ts'
import { ensureBlockIds } from '../../editing/blockIds.ts'
import { isBlockActionLocked } from '../../editing/blockTypes.ts'
import { awarenessOf } from '../../editing/yjs/sharedDocument.ts'
import { updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { openMemo, openSharedMemo } from '../../testing/testMemo.ts'
import { cardBlockIn } from '../card/cardBlock.ts'
import { MeetingCardControl } from '../card/control.ts'
import { SETTINGS } from '../settings.ts'
import { findMeetingCard } from './attributes.ts'
import { insertHostCards } from './hostCards.ts'
import { canInsertAIMeeting, isInsideCellOrColumn, isOtherCardRecording } from './meetingCards.ts'

const card = (cardId: string, attrs = {}): JSONContent => ({
  type: 'aiMeetingNote',
  attrs: { cardId, ...attrs },
})
const paragraph = { type: 'paragraph' }

function cardsIn(editor: ReturnType<typeof openMemo>): string[] {
  return editor
    .getJSON()
    .content!.flatMap(({ type, attrs }) => (type === 'aiMeetingNote' ? [attrs!.cardId] : []))
}

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

test('the component of a card outlives the moves of its block, and not its deletion', async () => {
  const editor = openMemo()
  const markFirst = Decoration.node(0, 1, { class: 'first' })
  editor.registerPlugin(
    new Plugin({ props: { decorations: ({ doc }) => DecorationSet.create(doc, [markFirst]) } }),
  )
  editor.commands.setContent({ type: 'doc', content: [card('a', { recordingStatus: 'STOPPED' }), paragraph] })
  const element = () => editor.view.dom.querySelector('.node-aiMeetingNote')
  const before = element()
  expect(before?.classList).toContain('first')
  const node = editor.state.doc.firstChild!
  editor.view.dispatch(editor.state.tr.delete(0, node.nodeSize).insert(2, node))
  await Promise.resolve()
  expect(element()).toBe(before)
  // ProseMirror doesn't take back the decorations of a view that has ended.
  expect(before?.classList).not.toContain('first')
  editor.commands.setContent('<p>a</p>')
  await Promise.resolve()
  expect(element()).toBeNull()
})

test('pasted cards get ids of their own and never arrive recording', () => {
  const editor = openMemo()
  editor.commands.setContent({ type: 'doc', content: [card('a'), paragraph] })
  const underWay = { recordStartTime: 1, recordingStatus: 'RECORDING' }
  const copies = [card('a', underWay), card('b', underWay), card('b')]
  const pasted = Slice.maxOpen(editor.schema.nodeFromJSON({ type: 'doc', content: copies }).content)
  let result = pasted
  editor.view.someProp('transformPasted', transform => {
    result = transform(result, editor.view, false)
  })
  const ids = result.content.content.map(({ attrs }) => attrs.cardId)
  expect(ids[1]).toBe('b')
  expect(new Set([...ids, 'a']).size).toBe(4)
  // A card that was cut out can be gone on with; a copy is over.
  expect(result.content.content.map(({ attrs }) => [attrs.recordingStatus, attrs.recordEndTime])).toEqual([
    ['IDLE', 1],
    ['IDLE', null],
    ['IDLE', null],
  ])
})

test.each<[string, (anna: Editor, mei: Editor, synchronise: () => void) => void]>([
  [
    'somebody undoes a move after a colleague has written in it',
    (anna, mei, synchronise) => {
      moveToEnd(anna)
      synchronise()
      cardBlockIn(mei, 'a').write({ notesContentText: 'lamps' })
      synchronise()
      anna.commands.undo()
    },
  ],
  [
    'two people move it at once',
    (anna, mei) => {
      cardBlockIn(mei, 'a').write({ notesContentText: 'lamps' })
      for (const editor of [anna, mei]) moveToEnd(editor)
    },
  ],
])('a card stands once, with what was written in it, when %s', (_name, act) => {
  const { editors, copies, synchronise } = openSharedMemo(2)
  const [anna, mei] = editors
  // Of two blocks that change places, the other one moves.
  anna.commands.setContent({ type: 'doc', content: [card('a'), paragraph, paragraph] })
  ensureBlockIds(anna)
  synchronise()
  undoManagerOf(copies[0]).clear()
  act(anna, mei, synchronise)
  synchronise()
  synchronise()
  for (const editor of editors) {
    expect(cardsIn(editor)).toEqual(['a'])
    expect(cardBlockIn(editor, 'a').attributes().notesContentText).toBe('lamps')
  }
})

function moveToEnd({ state: { doc, tr }, view }: Editor) {
  const { pos, node } = findMeetingCard(doc, 'a')!
  view.dispatch(tr.delete(pos, pos + node.nodeSize).insert(tr.doc.content.size, node))
}

test('a copied card takes its transcript along', () => {
  const { editors, copies } = openSharedMemo(1)
  const [editor] = editors
  editor.commands.setContent({ type: 'doc', content: [card('a')] })
  const sentence = { code: 102, segmentId: '1', text: 'One.' }
  copies[0].getMap('aiMeetingNotes').set('a', Y.Array.from([sentence]))
  const { dom } = editor.view.serializeForClipboard(editor.state.doc.slice(0, 1))
  const target = openMemo()
  target.view.pasteHTML(dom.innerHTML)
  const pasted = target.getJSON().content!.find(({ type }) => type === 'aiMeetingNote')!
  expect(JSON.parse(pasted.attrs!.transcriptContent)).toEqual([sentence])
})

test.each([
  [[], [card('a'), card('a')], ['a']],
  [['x'], [card('y')], ['x']],
  [['x'], [card('x'), card('')], ['x', expect.any(String)]],
])('a memo with the cards %j takes the cards of its host once', (own, ofHost, after) => {
  const { editors, copies } = openSharedMemo(1)
  const [editor] = editors
  editor.commands.setContent({ type: 'doc', content: [paragraph, ...own.map(id => card(id))] })
  const hostCards = ofHost.map(({ type, attrs }) => ({ name: type!, attrs }))
  insertHostCards(editor, copies[0], hostCards)
  insertHostCards(editor, copies[0], [{ name: 'aiMeetingNote', attrs: { cardId: 'later' } }])
  expect(cardsIn(editor)).toEqual(after)
})

test('a card stands in the way of others while its recorder is heard of, and for a minute after', () => {
  vi.useFakeTimers()
  updateHostProps({ docLocalId: 'memo' })
  const { editors, copies } = openSharedMemo(1)
  const [editor] = editors
  editor.commands.setContent({ type: 'doc', content: [paragraph, card('a', { recordingStatus: 'PAUSED' })] })
  const { states } = awarenessOf(copies[0])
  for (let beat = 0; beat < 40; beat++) {
    states.set(7, { aiMeeting: { recordingCardId: 'a', hb: beat } })
    expect(isOtherCardRecording(editor, 'b')).toBe(true)
    vi.advanceTimersByTime(SETTINGS.heartbeat.interval)
  }
  expect(isOtherCardRecording(editor, 'a')).toBe(false)
  expect(canInsertAIMeeting(editor)).toBe(false)
  useEditorStore.setState({ yDoc: copies[0] })
  const isLocked = () => isBlockActionLocked('aiMeetingNote', { cardId: 'a', recordingStatus: 'PAUSED' })
  expect(isLocked()).toBe(true)
  vi.advanceTimersByTime(SETTINGS.interruptedAfter - 1000)
  expect(isOtherCardRecording(editor, 'b')).toBe(true)
  vi.advanceTimersByTime(SETTINGS.heartbeat.stale + 2000)
  expect(canInsertAIMeeting(editor)).toBe(true)
  expect(isLocked()).toBe(false)
})

test('a cell holds no cards', () => {
  const editor = openMemo('<table><tr><td><p>a</p></td></tr></table><p>b</p>')
  const places: boolean[] = []
  editor.state.doc.descendants((node, position) => {
    if (node.isText) places.push(isInsideCellOrColumn(editor.state.doc.resolve(position)))
  })
  expect(places).toEqual([true, false])
})

test('what is written in a card offline is due for the copy of the host', () => {
  const { editors, copies } = openSharedMemo(1, '<p></p>')
  editors[0].commands.insertContentAt(0, { type: 'aiMeetingNote', attrs: { cardId: 'card' } })
  documentAttachManager.attach('memo', copies[0], null)
  cardBlockIn(editors[0], 'card').write({ notesContentText: 'Bring the plan' })
  expect(documentAttachManager.hasPendingLocalDraft('memo', copies[0])).toBe(true)
  documentAttachManager.leave('memo')
})

test('whoever starts a selected card writes on behind it, also before the recording runs', () => {
  const editor = openMemo()
  editor.commands.setContent({ type: 'doc', content: [card('a'), card('b')] })
  editor.commands.setNodeSelection(0)
  const control = new MeetingCardControl(cardBlockIn(editor, 'a'))
  void control.handleStart()
  editor.commands.insertContent('x')
  control.dispose()
  expect(editor.state.doc.children.map(({ textContent }) => textContent)).toEqual(['', 'x', ''])
})
