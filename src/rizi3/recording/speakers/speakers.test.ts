import { expect, test, vi } from 'vitest'
import * as Y from 'yjs'
import { testCard } from '../../testing/testMeeting.ts'
import { readSentences } from '../transcript/cardTranscript.ts'
import type { TranscriptMessage } from '../transcript/messages.ts'
import { assignTranscriptSpeaker, finishSpeakerMatching } from './assignSpeakers.ts'
import { buildNameReplacer, knownSpeakers, speakerDisplayName } from './speakers.ts'

vi.mock('../card/serverRequests.ts', () => ({ annotateVoiceprint() {} }))

const [ann, bob, carl] = ['Ann', 'Bob', 'Carl'].map(label => ({ id: label.toLowerCase(), label }))

/** A finished meeting with a summary; each sentence is named by its voice and its text. */
function open(summaryContent: string, ...sentences: Partial<TranscriptMessage>[]) {
  const block = testCard({ summaryContent })
  const transcript = Y.Array.from(sentences.map(sentence => ({ code: 102, ...sentence })))
  block.document!.getMap('aiMeetingNotes').set('card', transcript)
  const all = () => readSentences(block.document, 'card', null)
  return {
    block,
    transcript,
    all,
    /** Says who spoke a sentence, and with it the rest of the voice. */
    name: (index: number, person: typeof ann, onlyThis = false) =>
      assignTranscriptSpeaker(block, transcript, all()[index], person, onlyThis),
    result: () => [
      all()
        .map(({ userName }) => userName)
        .join(' '),
      block.attributes().summaryContent,
    ],
  }
}

test('a sentence that was corrected alone keeps its person, and its name changes alone', () => {
  const voices = ['Speaker 1', 'Speaker 1', 'Speaker 1', 'Speaker 2']
  const meeting = open(
    'Speaker 1 asks, Speaker 2 answers',
    ...voices.map((speaker, index) => ({ segmentId: `${index}`, speaker, text: 'x' })),
  )
  meeting.name(0, ann)
  meeting.name(3, bob)
  meeting.name(1, bob, true)
  meeting.name(0, carl)
  expect(meeting.result()).toEqual(['Carl Bob Carl Bob', 'Carl asks, Bob answers'])
  expect(knownSpeakers([{ speaker: 'Speaker 1' }], meeting.all().slice(1))[0].userName).toBe('Carl')
  finishSpeakerMatching(meeting.block, meeting.transcript, [
    { speaker: 'Speaker 1', userId: 'ann', userName: 'Ann' },
  ])
  expect(meeting.result()).toEqual(['Ann Bob Ann Bob', 'Ann asks, Bob answers'])
  // The Bob of the summary is the other voice.
  meeting.name(1, carl)
  expect(meeting.result()).toEqual(['Ann Carl Ann Bob', 'Ann asks, Bob answers'])
})

test('a voice has no name because one of its sentences was corrected by an older build', () => {
  const sentences = [{}, { userId: 'ann' }].map(person => ({ code: 102, speaker: 'A', ...person }))
  expect(knownSpeakers([{ speaker: 'A' }], sentences)).toEqual([{ speaker: 'A' }])
})

test('only one sentence is corrected where a recording that went on repeats its id', () => {
  const meeting = open(
    '',
    ...['One.', 'Two.'].map((text, index) => ({ segmentId: '1', speaker: 'A', text, speakAt: index })),
  )
  meeting.name(1, ann, true)
  expect(meeting.result()[0]).toBe(' Ann')
})

test.each([
  ['Ann Lee met Ann', { Ann: 'Xu', 'Ann Lee': 'Yao' }, 'Yao met Xu'],
  ['Ann thanks Bo, Bo thanks Ann', { Ann: 'Bo', Bo: 'Ann' }, 'Bo thanks Ann, Ann thanks Bo'],
  ['Speaker 10 and Speaker 1', { 'Speaker 1': 'Ann' }, 'Speaker 10 and Ann'],
  ['Anna sees 会Ann', { Ann: 'Xu' }, 'Anna sees 会Xu'],
  ['Room 3 at 3', { 3: 'Ann' }, 'Room 3 at 3'],
])('names in "%s" are replaced in one pass', (text, names, after) => {
  const renames = Object.entries(names).map(([from, to]) => ({ from, to }))
  expect(buildNameReplacer(renames)(text)).toBe(after)
})

test('a speaker is called by the directory, and else by what the sentence says', () => {
  const persons = new Map([['1', 'Mei']])
  expect(speakerDisplayName({ userId: '1', userName: 'Old' }, persons)).toBe('Mei')
  expect(speakerDisplayName({ userId: '2', speaker: 'Speaker 1' }, persons)).toBe('Speaker 1')
  expect(speakerDisplayName({}, persons, 'nobody')).toBe('nobody')
})
