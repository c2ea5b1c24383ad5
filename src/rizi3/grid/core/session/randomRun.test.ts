import fc from 'fast-check'
import { afterEach, beforeEach, test, vi } from 'vitest'
import { doings, play } from './storyForTests.ts'

/**
 * To look for rare faults: GRID_RUNS=5000, with a GRID_SEED of your own. A story that fails is then made shorter for a
 * while and told; GRID_STORY plays it again, with all that happens on the way.
 */
const { GRID_STORY, GRID_RUNS, GRID_SEED = '1' } = process.env

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const steps = fc.array(
  fc.record({
    what: fc.oneof(
      ...Object.entries(doings).map(([name, [weight]]) => ({ weight, arbitrary: fc.constant(name) })),
    ),
    by: fc.nat(1_000_000),
    /** Whether everybody gets on with their work before the next step. */
    settles: fc.boolean(),
  }),
  { maxLength: 150, size: 'max' },
)

const PLAIN = {}
const UNHELPFUL = { mintsIds: true, bareReplays: true }

test.runIf(GRID_STORY)('plays one story again', async () => {
  await play(JSON.parse(GRID_STORY!), process.env.GRID_UNHELPFUL ? UNHELPFUL : PLAIN)
})

test.skipIf(GRID_STORY).each([
  ['keeps our ids and repeats its answers', PLAIN],
  ['names everything itself and repeats only that it succeeded', UNHELPFUL],
])(
  'whatever happens on the way, everybody ends with the same table: a server that %s',
  async (_name, manners) => {
    await fc.assert(
      fc.asyncProperty(steps, script => play(script, manners)),
      GRID_RUNS
        ? { numRuns: Number(GRID_RUNS), seed: Number(GRID_SEED) }
        : { numRuns: 25, seed: Number(GRID_SEED), endOnFailure: true },
    )
  },
  600_000,
)
