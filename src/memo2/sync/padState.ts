import { AttributePool } from '../changeset/attributePool.ts'
import { type AttributedText, applyTo, compose } from '../changeset/compose.ts'
import { follow } from '../changeset/follow.ts'
import { identity, isIdentity, unpack } from '../changeset/pack.ts'

export const EMPTY_TEXT: AttributedText = { text: '\n', attribs: '|1+1' }

/**
 * What the page knows of an open memo: the server's text, the change that is on its way there, and what was written
 * since. The three on top of each other are the text on the screen.
 */
export interface PadState {
  /** The memo's id on the server; empty until it was saved once. */
  id: string
  padId: string
  /** The server's revision of the base text. */
  baseRev: number
  /** Whether the next revision is sure to be `baseRev` plus one. */
  countsRevisions: boolean
  baseAText: AttributedText
  /** The change that was sent and is not acknowledged yet. */
  submittedCs?: string
  /** What the user wrote since, as one changeset. */
  composedChangeset: string
  globalApool: AttributePool
  /** Names the change in flight, or the next one. */
  uniqueId: string
}

/** A memo that the server doesn't know yet. */
export function newPad(): PadState {
  return {
    id: '',
    padId: '',
    baseRev: 0,
    countsRevisions: false,
    baseAText: EMPTY_TEXT,
    composedChangeset: identity(EMPTY_TEXT.text.length),
    globalApool: new AttributePool(),
    uniqueId: generateRandomId(),
  }
}

/** The text as the user sees it. */
export function currentText(state: PadState): AttributedText {
  const { baseAText, submittedCs, composedChangeset, globalApool } = state
  return [submittedCs, composedChangeset].reduce<AttributedText>(
    (text, changeset) => (!changeset || isIdentity(changeset) ? text : applyTo(text, changeset, globalApool)),
    baseAText,
  )
}

/** Whether the server has the memo. The app may open one without its id. */
export function isOnServer({ id, padId }: PadState): boolean {
  return Boolean(id || padId)
}

/** Whether anything of the memo is not on the server yet. */
export function hasUnsaved({ submittedCs, composedChangeset }: PadState): boolean {
  return Boolean(submittedCs) || !isIdentity(composedChangeset)
}

export function recordEdit(state: PadState, changeset: string): PadState {
  return { ...state, composedChangeset: compose(state.composedChangeset, changeset, state.globalApool) }
}

/** What was written becomes the change in flight. */
export function submitPending(state: PadState): PadState {
  const { composedChangeset } = state
  return {
    ...state,
    submittedCs: composedChangeset,
    composedChangeset: identity(unpack(composedChangeset).newLength),
  }
}

/** The change in flight has become part of the server's text. */
export function acknowledge(state: PadState, newRev: number, padId = state.padId): PadState {
  return {
    ...state,
    padId,
    baseRev: newRev,
    countsRevisions: true,
    baseAText: applyTo(state.baseAText, state.submittedCs!, state.globalApool),
    submittedCs: undefined,
    uniqueId: generateRandomId(),
  }
}

/**
 * Takes in a change that somebody else made to the server's text. Gives what it changes on the screen, too. Where both
 * wrote at one place, their text stands before the user's change in flight and behind what the user wrote since.
 */
export function mergeRemote(
  state: PadState,
  remote: string,
  newRev: number,
): { state: PadState; shown: string } {
  const { submittedCs, composedChangeset, globalApool: pool } = state
  const pastSubmitted = submittedCs ? follow(submittedCs, remote, true, pool) : remote
  return {
    state: {
      ...state,
      baseRev: newRev,
      countsRevisions: true,
      baseAText: applyTo(state.baseAText, remote, pool),
      submittedCs: submittedCs && follow(remote, submittedCs, false, pool),
      composedChangeset: follow(pastSubmitted, composedChangeset, true, pool),
    },
    shown: follow(composedChangeset, pastSubmitted, false, pool),
  }
}

/** A new name for a change. */
function generateRandomId(): string {
  const digits = String(Math.floor(Math.random() * 10_000)).padStart(4, '0')
  return `8_${stamp()}_${digits}`
}

/** The time, with random digits behind it: many pages may save within one millisecond. */
function stamp(): string {
  return `${Date.now()}${crypto.getRandomValues(new Uint32Array(1))[0]}`
}
