import { appendFileSync, mkdirSync, readdirSync, readFileSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import type { LogEntry } from '../../../src/rizi3/grid/core/server/serverState.ts'

/** One file for each table, a line for each write. Lines are only ever added. */
export function createTableLogs(folder: string) {
  mkdirSync(folder, { recursive: true })
  const fileOf = (tableId: string) => join(folder, `${encodeURIComponent(tableId)}.log`)
  return {
    *read(): Iterable<LogEntry> {
      for (const name of readdirSync(folder).filter(each => each.endsWith('.log'))) {
        const file = join(folder, name)
        const content = readFileSync(file)
        // A host that was killed while it wrote leaves half a line, whose write nobody has heard of.
        const end = content.lastIndexOf('\n') + 1
        if (end < content.length) truncateSync(file, end)
        const lines = content.toString('utf8', 0, end).split('\n')
        for (const line of lines) if (line) yield JSON.parse(line) as LogEntry
      }
    },
    append(entry: LogEntry): void {
      appendFileSync(fileOf(entry.tableId), `${JSON.stringify(entry)}\n`)
    },
  }
}
