import fc from 'fast-check'
import { afterEach, beforeEach, test, vi } from 'vitest'
import { randomRuns } from '../../../../common/testing/randomRuns.ts'
import type { ServerManners } from '../server/operation.ts'
import { shorten } from './shortenForTests.ts'
import { type CreateCompanion, doings, play, type Step } from './storyForTests.ts'

/** Every failure tells its GRID_STORY, which plays it again with all that happens on the way. */
const { GRID_STORY, GRID_MANNERS = '{}' } = process.env

const USUALLY = 25
const runs = randomRuns(USUALLY)

type Manners = Partial<ServerManners>

/** Plays random stories against servers with different manners, and checks that everybody ends with the same table. */
export function testStories(
  title: string,
  servers: readonly (readonly [name: string, manners: Manners])[],
  createCompanion?: CreateCompanion,
  ownDoings: Readonly<Record<string, number>> = {},
) {
  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  })
  afterEach(() => {
    vi.restoreAllMocks()
    vi.useRealTimers()
  })

  const usual = Object.entries(doings).map(([name, [weight]]) => [name, weight] as const)
  const stories = fc.array(
    fc.record({
      what: fc.oneof(
        ...[...usual, ...Object.entries(ownDoings)].map(([name, weight]) => ({
          weight,
          arbitrary: fc.constant(name),
        })),
      ),
      by: fc.nat(1_000_000),
      /** Whether everybody gets on with their work before the next step. */
      settles: fc.boolean(),
    }),
    { maxLength: 150, size: 'max' },
  )

  async function failureOf(story: readonly Step[], manners: Manners): Promise<string | undefined> {
    try {
      await play(story, manners, createCompanion)
    } catch (error) {
      return String((error as Error).message)
    } finally {
      vi.restoreAllMocks()
    }
  }

  async function check(story: readonly Step[], manners: Manners) {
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
    await play(JSON.parse(GRID_STORY!), JSON.parse(GRID_MANNERS), createCompanion)
  })

  test.skipIf(GRID_STORY).each([...servers])(`${title}: a server that %s`, async (_name, manners) => {
    await fc.assert(
      fc.asyncProperty(stories, story => check(story, manners)),
      { ...runs, endOnFailure: true },
    )
  })
}
