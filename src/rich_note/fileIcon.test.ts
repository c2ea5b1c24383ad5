import { expect, test } from 'vitest'
import { H5FileConvertFn } from './fileIcon.ts'

test.each([
  ['Report.PDF', 'pdf'],
  ['backup.tar.gz', 'zip'],
  ['a.docx', 'word'],
  ['no extension', 'default'],
  ['ends in a dot.', 'default'],
  ['a.unknown', 'default'],
])('%s gets the icon of its type', (name, type) => expect(H5FileConvertFn(name)).toBe(`h5-image-${type}`))
