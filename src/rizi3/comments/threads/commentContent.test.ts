import type { JSONContent } from '@tiptap/core'
import { expect, test } from 'vitest'
import { hasCommentContent, mergeReplyPrefix } from './commentContent.ts'

const p = (...content: JSONContent[]): JSONContent => ({ type: 'paragraph', content })
const text = (text: string): JSONContent => ({ type: 'text', text })
const doc = (...content: JSONContent[]): JSONContent => ({ type: 'doc', content })
const anna = { type: 'mention', attrs: { id: 'anna', label: 'Anna' } }
const rule = { type: 'horizontalRule' }

test.each([
  ['an empty draft gives way', doc(p()), doc(p(anna))],
  ['a draft begins with the mention', doc(p(text('hi'))), doc(p(anna, text('hi')))],
  ['it stands there once', doc(p(anna, text('hi'))), doc(p(anna, text('hi')))],
  [
    'nor when the editor has added to it',
    doc(p({ ...anna, attrs: { ...anna.attrs, label: 'Anna B.', mentionSuggestionChar: '@' } })),
    doc(p({ ...anna, attrs: { ...anna.attrs, label: 'Anna B.', mentionSuggestionChar: '@' } })),
  ],
  ['before another block it gets a line', doc(rule), doc(p(anna), rule)],
])('a reply keeps what was written before: %s', (_how, draft, merged) => {
  expect(mergeReplyPrefix(draft, doc(p(anna)))).toEqual(merged)
})

test.each([
  [doc(p(), p(text('  '))), false],
  [doc(p(anna)), true],
  [doc({ type: 'codeBlock', content: [text('a')] }), true],
])('%j counts as a comment: %s', (content, has) => {
  expect(hasCommentContent(content)).toBe(has)
})
