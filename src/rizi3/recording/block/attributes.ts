import type { JSONContent } from '@tiptap/core'
import type { Fragment, Node } from '@tiptap/pm/model'
import type { SpeakerMatch } from '../speakers/speakers.ts'
import { RecordingStatus } from '../status.ts'
import type { AiMeetingAudioEntry } from '../storage/audioEntries.ts'

export const MEETING_CARD = 'aiMeetingNote'

/** What the block holds. The sentences of its transcript lie in the shared map "aiMeetingNotes", by `cardId`. */
export interface MeetingCardAttributes {
  cardId: string | null
  lang: string | null
  recordingStatus: RecordingStatus
  /** Sentences as JSON text, in copies of a card and in memos from before the shared map. */
  transcriptContent: string | null
  /** Markdown. */
  summaryContent: string | null
  summaryContentJSON: JSONContent | null
  notesContent: JSONContent | null
  notesContentText: string | null
  speakerMatchList: SpeakerMatch[] | null
  audioFiles: AiMeetingAudioEntry[] | string | null
  /** In ms. The end is only written when somebody stops the recording: without one, it broke off. */
  recordStartTime: number | null
  recordEndTime: number | null
  localStopSnapshot: boolean | null
  source: string | null
}

export const DEFAULT_ATTRIBUTES: MeetingCardAttributes = {
  cardId: null,
  lang: null,
  recordingStatus: RecordingStatus.IDLE,
  transcriptContent: null,
  summaryContent: null,
  summaryContentJSON: null,
  notesContent: null,
  notesContentText: null,
  speakerMatchList: null,
  audioFiles: null,
  recordStartTime: null,
  recordEndTime: null,
  localStopSnapshot: null,
  source: null,
}

/** Dates end 100 million days after 1970: `Intl` throws for anything beyond. */
export function isTime(value: unknown): value is number {
  return typeof value === 'number' && !Number.isNaN(new Date(value).getTime())
}

function validateTime(value: unknown) {
  if (value !== null && !isTime(value)) throw new RangeError('No time')
}

/** As in ProseMirror's `validate`: what is no text. */
export const ATTRIBUTE_KINDS: {
  [Name in keyof MeetingCardAttributes]?: string | ((value: unknown) => void)
} = {
  summaryContentJSON: 'object|null',
  notesContent: 'object|null',
  speakerMatchList: 'object|null',
  audioFiles: 'object|string|null',
  recordStartTime: validateTime,
  recordEndTime: validateTime,
  localStopSnapshot: 'boolean|null',
}

/** Names a card. Two blocks with the same id stand for the same card. */
export function cardIdOf(node: Node): string {
  return typeof node.attrs.cardId === 'string' ? node.attrs.cardId : ''
}

export const isMeetingCard = (node: Node | null | undefined) => node?.type.name === MEETING_CARD

/** The first card with this id, and where it stands. Without an id, the first of all cards. */
export function findMeetingCard(
  document: Node | Fragment,
  cardId?: string,
): { node: Node; pos: number } | null {
  let found: { node: Node; pos: number } | null = null
  document.descendants((node, pos) => {
    if (found) return false
    if (!isMeetingCard(node)) return !node.isTextblock
    if (cardId === undefined || cardIdOf(node) === cardId) found = { node, pos }
    return false
  })
  return found
}
