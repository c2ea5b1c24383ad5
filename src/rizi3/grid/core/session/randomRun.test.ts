import fc from 'fast-check'
import { afterEach, beforeEach, test, vi } from 'vitest'
import { randomRuns } from '../../../../common/testing/randomRuns.ts'
import type { ServerManners } from '../server/operation.ts'
import { shorten } from '../testing/shortenForTests.ts'
import { doings, play, type Step } from '../testing/storyForTests.ts'

/** Every failure tells its GRID_STORY, which plays it again with all that happens on the way. */
const { GRID_STORY } = process.env

const USUALLY = 25
const runs = randomRuns(USUALLY)

const PLAIN: Partial<ServerManners> = {}
const UNHELPFUL: Partial<ServerManners> = { mintsIds: true, bareReplays: true }
const TERSE: Partial<ServerManners> = { isTerse: true }
const TERSE_AND_UNHELPFUL: Partial<ServerManners> = { ...UNHELPFUL, ...TERSE }

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const stories = fc.array(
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

async function failureOf(
  story: readonly Step[],
  manners: Partial<ServerManners>,
): Promise<string | undefined> {
  try {
    await play(story, manners)
  } catch (error) {
    return String((error as Error).message)
  } finally {
    vi.restoreAllMocks()
  }
}

async function check(story: readonly Step[], manners: Partial<ServerManners>) {
  const failure = await failureOf(story, manners)
  if (failure === undefined) return
  // Names and values differ from story to story, the kind of failure doesn't.
  const kindOf = (steps: readonly Step[]) =>
    failureOf(steps, manners).then(text => text?.split(':')[0].replace(/\d+/g, ''))
  // Whoever looks for rare faults has the time for it.
  const told = runs.numRuns > USUALLY ? await shorten(story, kindOf) : story
  throw new Error(
    `${failure}\n\nGRID_MANNERS='${JSON.stringify(manners)}' GRID_STORY='${JSON.stringify(told)}'`,
  )
}

test.runIf(GRID_STORY)('plays one story again', async () => {
  await play(JSON.parse(GRID_STORY!), JSON.parse(process.env.GRID_MANNERS ?? '{}'))
})

test.skipIf(GRID_STORY).each([
  ['keeps our ids and repeats its answers', PLAIN],
  ['names everything itself and repeats only that it succeeded', UNHELPFUL],
  ['says only what it has to', TERSE],
  ['says less than it should', TERSE_AND_UNHELPFUL],
])(
  'whatever happens on the way, everybody ends with the same table: a server that %s',
  async (_name, manners) => {
    await fc.assert(
      fc.asyncProperty(stories, story => check(story, manners)),
      { ...runs, endOnFailure: true },
    )
  },
)
