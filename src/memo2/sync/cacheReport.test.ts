import Delta from 'quill-delta'
import { expect, test } from 'vitest'
import { getMemoSummaryText } from './cacheReport.ts'

test('the summary names texts, pictures, videos and files', () => {
  const contents = new Delta()
    .insert(' Plan\nfor May ')
    .insert({ customImage: {} })
    .insert({ 'divider-blot': {} })
    .insert('\n')
    .insert({ customFile: {} })
    .insert('\n')
  expect(getMemoSummaryText(contents)).toBe('Plan for May [Photo] [File]')
  expect(getMemoSummaryText(new Delta().insert('\n'))).toBe('')
})
