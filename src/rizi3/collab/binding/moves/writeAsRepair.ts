import type * as Y from 'yjs'

/** Authors below this are repairs; people get theirs at random from a range that is 64 times as wide. */
const REPAIRS = 2 ** 26

/**
 * Writes what somebody else has written, in another place. Of a word that is typed while its block is moved, the one who
 * moves it brings the beginning there, and the typist the end: of two who write in one place at the same time, the one with
 * the smaller number comes first.
 */
export function writeAsRepair(document: Y.Doc, write: () => void) {
  const own = document.clientID
  document.clientID = own % REPAIRS
  write()
  document.clientID = own
}

export const isRepair = ({ client }: Y.ID) => client < REPAIRS
