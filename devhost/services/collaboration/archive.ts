import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** A kept version of a memo, in the form that the comparison of two versions takes. */
export interface Version {
  version: number
  savedAt: string
  snapshotBase64: string
}

/** What is stored of one memo. */
export interface StoredMemo {
  stateBase64: string
  versions: Version[]
}

/** Keeps memos as files in a folder, one each. */
export function createArchive(folder: string) {
  const fileOf = (memo: string) => join(folder, `${encodeURIComponent(memo)}.memo.json`)

  return {
    read(memo: string): StoredMemo | null {
      try {
        return JSON.parse(readFileSync(fileOf(memo), 'utf8')) as StoredMemo
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
        throw error
      }
    },
    /** A stop in the middle of writing leaves the memo as it was. */
    write(memo: string, stored: StoredMemo) {
      writeFileSync(`${fileOf(memo)}.new`, JSON.stringify(stored))
      renameSync(`${fileOf(memo)}.new`, fileOf(memo))
    },
  }
}
