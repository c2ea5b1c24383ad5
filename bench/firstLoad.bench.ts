import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import type { Figure } from '../scripts/measure.ts'

/** In a process of its own: a build sets NODE_ENV, and the development host would then serve a mixture of both. */
async function firstLoad(): Promise<number> {
  const { NODE_ENV, ...env } = process.env
  const run = [...process.execArgv, 'bench/firstLoadSize.ts']
  const { stdout } = await promisify(execFile)(process.execPath, run, { env })
  return Number(stdout) / 1000
}

export const figures: Figure[] = [{ name: 'memo-first-load', limit: 540, unit: ' kB', measure: firstLoad }]
