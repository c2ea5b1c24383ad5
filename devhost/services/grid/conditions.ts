import { guest } from '../../people.ts'

/** How the server and the way to it treat one table, so that people and tests can try bad days. */
export interface Conditions {
  /** So many of the next writes succeed, but their answers get lost. */
  loseAnswers: number
  /** So many of the next writes get lost before they arrive. */
  loseRequests: number
  /** The next writes are refused with these codes, one each. */
  refusals: number[]
  /** Writes succeed, but their answers wait. */
  holdAnswers: boolean
  /** Nobody hears of changes for now. What waits arrives in order once this ends. */
  holdEvents: boolean
  /** Neither requests nor sockets get through. */
  isDown: boolean
  /** User ids of those who may only read. */
  readers: string[]
  /** User ids of those who may not even read. */
  strangers: string[]
  /** People without an account may read. */
  isPublic: boolean
  /** New rows and fields get ids of the server. */
  mintsIds: boolean
  /** A repeated write is answered with success and nothing else. */
  bareReplays: boolean
}

export const FAIR: Conditions = {
  loseAnswers: 0,
  loseRequests: 0,
  refusals: [],
  holdAnswers: false,
  holdEvents: false,
  isDown: false,
  readers: [],
  strangers: [],
  isPublic: true,
  mintsIds: false,
  bareReplays: false,
}

export function rightUnder(conditions: Conditions, userId: string): 'edit' | 'read' | 'none' {
  const { readers, strangers, isPublic } = conditions
  if (userId === guest.userId) return isPublic ? 'read' : 'none'
  if (strangers.includes(userId)) return 'none'
  return readers.includes(userId) ? 'read' : 'edit'
}
