import fc from 'fast-check'
import { afterEach, beforeEach, test, vi } from 'vitest'
import { doings, play } from './storyForTests.ts'

const { GRID_STORY, GRID_RUNS = '50' } = process.env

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
      // A story that fails is made shorter for a while, then told.
      { numRuns: Number(GRID_RUNS), interruptAfterTimeLimit: 240_000 },
    )
  },
  600_000,
)
