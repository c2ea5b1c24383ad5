import '../../app/features.ts'
import { expect, test } from 'vitest'
import { summaryDocument, toMarkdown } from './summaryDocument.ts'

test('a summary keeps the tildes between its times', () => {
  const summaryContent = '9:00~12:00, 14:00~18:00, ~~cancelled~~'
  const document = summaryDocument({ summaryContent, summaryContentJSON: null })!
  expect(document.content![0].content).toEqual([
    { type: 'text', text: '9:00~12:00, 14:00~18:00, ' },
    { type: 'text', text: 'cancelled', marks: [{ type: 'strike' }] },
  ])
  const stored = { summaryContent: toMarkdown(document), summaryContentJSON: null }
  expect(summaryDocument(stored)).toEqual(document)
})
