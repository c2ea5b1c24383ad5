import { block, heading, type Sample } from '../editing/content/sample.ts'

const notes = {
  type: 'doc',
  content: [
    { type: 'paragraph', content: [{ type: 'text', text: 'Lift: January 15, 7 to 9. Long table first.' }] },
  ],
}

const summary = `## The move on January 15

The lift is ours from seven to nine. The long table goes up first, then the desks.

## Who does what

- [ ] Mei receives the counter
- [x] Haruto books the movers`

const sentence = (speaker: string, seconds: number, text: string) => ({
  code: 102,
  segmentId: `sample-${seconds}`,
  speaker,
  speakAt: seconds * 1000,
  text,
})

export const recording: Sample = {
  content: [
    heading(2, 'Meetings'),
    block('aiMeetingNote', [], { cardId: 'sample-new-meeting' }),
    block('aiMeetingNote', [], {
      cardId: 'sample-finished-meeting',
      recordingStatus: 'STOPPED',
      recordStartTime: Date.UTC(2026, 11, 18, 10, 2),
      recordEndTime: Date.UTC(2026, 11, 18, 10, 44),
      notesContent: notes,
      notesContentText: 'Lift: January 15, 7 to 9. Long table first.',
      summaryContent: summary,
      transcriptContent: JSON.stringify([
        sentence(
          'Speaker 1',
          4,
          'Good morning. Can everybody hear me? Good. Then let us begin with the lift.',
        ),
        sentence('Speaker 2', 15, 'I spoke to the house yesterday. We get two hours, from seven to nine.'),
        sentence('Speaker 3', 31, 'それなら大丈夫です。'),
      ]),
    }),
  ],
  nodes: { aiMeetingNote: { markdown: '**Meeting notes**' } },
}
