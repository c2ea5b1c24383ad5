import { expect, test } from 'vitest'
import { handleConvertLanguageTranslations as label } from './replyLabels.ts'

test.each([
  ['File', 'de-DE', 'Datei'],
  ['File', 'fr', 'File'],
  ['Photo', 'en-GB', 'Photo'],
  ['Photo', undefined, 'Photo'],
  ['Sticker', 'ja-JP', 'サポートされていないメッセージ'],
  ['Sticker', 'nl-NL', 'Unsupported message'],
])('the label %s in %s is %s', (key, locale, text) => expect(label(key, locale)).toBe(text))
