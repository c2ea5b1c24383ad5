import type { ApiEnvelope } from '../model/answer.ts'
import { GRID_PATH } from '../model/contract.ts'
import { isGridRoute, repeatedAnswer } from './answerRequest.ts'
import { demoFields, demoRows } from './demoTable.ts'
import { createGridServer, type GridServer } from './gridServer.ts'
import type { Actor } from './operation.ts'
import { readStandaloneStore, STANDALONE_USER, writeStandaloneStore } from './standaloneStore.ts'

const STORE_KEY = 'orvik:standalone:gridMockStore'
const ANSWER_DELAY_MS = 30

const actor: Actor = { userId: STANDALONE_USER.id, rightTo: () => 'edit' }

let server: GridServer | undefined

/** Answers the grid's requests inside the page when no host can carry them to a server. Tables survive a reload. */
export async function handleGridMock(url: string, body: Record<string, unknown> = {}): Promise<ApiEnvelope> {
  server ??= startServer()
  const request = { url, body }
  const isQuick = !isGridRoute(url) || repeatedAnswer(server.state, request, server)
  if (!isQuick) await new Promise(resolve => setTimeout(resolve, ANSWER_DELAY_MS))
  return server.request(request, actor)
}

function startServer(): GridServer {
  const state = readStandaloneStore(readStore())
  const seed = isSeedEnabled() ? { fields: demoFields, rows: demoRows } : undefined
  return createGridServer({
    state,
    onChange: () => writeStore(writeStandaloneStore(state)),
    manners: { mintsIds: true, bareReplays: true, isStandalone: true, seed },
  })
}

export function isGridMockPath(path: string): boolean {
  return path.startsWith(GRID_PATH)
}

/** Whether new tables begin with the demo; the address can turn that off. */
export function isSeedEnabled(): boolean {
  try {
    const seed = new URLSearchParams(location.search).get('seed')
    return seed !== '0' && seed !== 'false'
  } catch {
    return true
  }
}

function readStore(): string | null {
  try {
    return localStorage.getItem(STORE_KEY)
  } catch {
    return null
  }
}

/** A full or forbidden storage only costs the reload: the page goes on in memory. */
function writeStore(text: string): void {
  try {
    localStorage.setItem(STORE_KEY, text)
  } catch {
    // Nothing else to do.
  }
}
