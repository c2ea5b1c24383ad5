import { TextSelection } from '@tiptap/pm/state'
import { afterEach, expect, test } from 'vitest'
import { openSharedMemo } from '../testing/testMemo.ts'
import { runAction } from './actions.ts'
import { ensureBlockIds } from './blockIds.ts'

afterEach(() => document.body.replaceChildren())

test('empty lines that are all of a memo get the format that is chosen for them', () => {
  const [memo] = openSharedMemo(1, '<p></p><p></p>').editors
  ensureBlockIds(memo)
  const { doc, tr } = memo.state
  memo.view.dispatch(tr.setSelection(TextSelection.create(doc, 3, 1)))
  runAction(memo, 'heading2')
  expect(memo.state.doc.toString()).toBe('doc(heading, heading)')
})
