import { expect, test } from 'vitest'
import * as Y from 'yjs'
import { parseAudioEntries, readCardAudioEntries } from '../storage/audioEntries.ts'
import { parseSentences, readSentences } from './cardTranscript.ts'

const sentence = { code: 102, segmentId: '1', text: 'One.' }

test.each([
  ['nothing', null, null],
  ['a text', 'One.', null],
  ['a list', [sentence], null],
  ['a Y type', new Y.Map(), null],
  ['a number as text', { ...sentence, text: 42 }, { ...sentence, text: '42' }],
  ['an object as name', { ...sentence, userName: {} }, sentence],
  ['a time that is none', { ...sentence, speakAt: 'soon' }, sentence],
  ['missing values', { ...sentence, userId: null }, { ...sentence, userId: null }],
])('%s among the sentences of a card', (_what, value, expected) => {
  const document = new Y.Doc()
  const sentences = new Y.Array()
  document.getMap('aiMeetingNotes').set('card', sentences)
  sentences.push([value, { ...sentence, segmentId: '2' }])
  const others = [{ ...sentence, segmentId: '2' }]
  expect(readSentences(document, 'card', null)).toEqual(expected ? [expected, ...others] : others)
  if (!(value instanceof Y.Map))
    expect(parseSentences(JSON.stringify([value]))).toEqual(expected ? [expected] : [])
})

test('recordings that are none are left out', () => {
  const document = new Y.Doc()
  document.getMap('aiMeetingAudios').set('card', [null, { url: 1 }, 'x', { url: 'https://a' }])
  expect(readCardAudioEntries(document, 'card')).toEqual([{ url: 'https://a' }])
  expect(parseAudioEntries([null])).toBeNull()
})
