import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { startHost } from '../server.ts'

declare module 'vitest' {
  interface ProvidedContext {
    hostUrl: string
  }
}

/** One development host with empty storage for all host tests of a run. Tests keep apart by their own document names. */
export default async function startForTests(project: TestProject) {
  const storageFolder = await mkdtemp(join(tmpdir(), 'pages-host-'))
  const host = await startHost({ port: 0, storageFolder, isBundled: true })
  project.provide('hostUrl', host.url)
  return async () => {
    await host.close()
    await rm(storageFolder, { recursive: true, force: true })
  }
}
