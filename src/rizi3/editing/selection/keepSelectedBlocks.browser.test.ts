import type { Editor } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { afterEach, expect, test } from 'vitest'
import { openSharedMemo } from '../../testing/testMemo.ts'
import { ensureBlockIds } from '../blockIds.ts'
import { placeGapCursor } from '../keyboard/gapCursor.ts'

afterEach(() => document.body.replaceChildren())

/** Opens a memo for two people. */
function open(content: string) {
  const { editors, synchronise } = openSharedMemo(2, content)
  const [anna, mei] = editors
  ensureBlockIds(anna)
  synchronise()
  return { anna, mei, synchronise }
}

/** The positions of all blocks of a type. */
function placesOf(memo: Editor, type: string): number[] {
  const places: number[] = []
  memo.state.doc.descendants((node, position) => void (node.type.name === type && places.push(position)))
  return places
}

test('whoever selected a block that somebody else deletes keeps the blocks around it', () => {
  const { anna, mei, synchronise } = open('<p>one</p><hr><p>two</p><hr><p>three</p>')
  anna.commands.setNodeSelection(5)
  mei.commands.insertContentAt(1, 'x')
  synchronise()
  expect(anna.state.selection).toMatchObject({ from: 6, node: { type: { name: 'horizontalRule' } } })

  mei.commands.deleteRange({ from: 6, to: 7 })
  synchronise()
  anna.commands.insertContent('y')
  expect(anna.getText({ blockSeparator: '|' })).toMatch(/^xone\|ytwo\|.*three$/)
})

test('whoever selected a meeting card that somebody else deletes keeps the one below it', () => {
  const card = (id: string) => `<div data-type="aiMeetingNote" data-meeting='{"cardId":"${id}"}'></div>`
  const { anna, mei, synchronise } = open(`<p>one</p>${card('a')}${card('b')}<p>two</p>`)
  anna.commands.setNodeSelection(5)
  mei.commands.deleteRange({ from: 5, to: 6 })
  synchronise()
  anna.commands.insertContent('y')
  expect(placesOf(anna, 'aiMeetingNote')).toHaveLength(1)
})

test('undo selects the block that it brings back', () => {
  const { anna } = open('<p>one</p><hr><p>two</p>')
  anna.commands.setNodeSelection(5)
  anna.commands.deleteSelection()
  anna.commands.undo()
  expect(anna.state.selection).toBeInstanceOf(NodeSelection)
})

test('selected cells stay selected while somebody else writes above them', () => {
  const cells = ['a', 'b', 'c'].map(text => `<td><p>${text}</p></td>`).join('')
  const { anna, mei, synchronise } = open(`<p>one</p><table><tr>${cells}</tr></table>`)
  const [, anchorCell, headCell] = placesOf(anna, 'tableCell')
  anna.commands.setCellSelection({ anchorCell, headCell })
  mei.commands.insertContentAt(1, 'x')
  mei.commands.insertContentAt(headCell + 3, 'x')
  synchronise()
  expect(anna.state.selection).toBeInstanceOf(CellSelection)
  anna.commands.deleteSelection()
  expect(anna.getText({ blockSeparator: '|' })).toMatch(/^xone\|+a\|*$/)
})

test('what somebody writes above a table stays out of it while others write', () => {
  const { anna, mei, synchronise } = open('<table><tr><td><p>a</p></td></tr></table><p>one</p>')
  const transaction = anna.state.tr
  placeGapCursor(transaction, 0)
  anna.view.dispatch(transaction)
  mei.commands.insertContentAt(placesOf(mei, 'paragraph')[0] + 1, 'x')
  synchronise()
  anna.view.dispatch(anna.state.tr.insertText('new'))
  expect(anna.getText({ blockSeparator: '|' })).toMatch(/^new\|+xa\|+one$/)
})
