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
  // Whoever edits a source while tests run would reload their pages.
  const host = await startHost({ port: 0, storageFolder, watch: false })
  project.provide('hostUrl', host.url)
  return async () => {
    await host.close()
    await rm(storageFolder, { recursive: true, force: true })
  }
}
