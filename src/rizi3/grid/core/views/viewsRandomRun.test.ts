import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { randomRuns } from '../../../../common/testing/randomRuns.ts'
import { CODE } from '../model/contract.ts'
import type { ViewIntent, ViewTarget } from '../model/viewIntent.ts'
import { createViewWorld } from '../testing/viewsForTests.ts'
import { isRefused, mayBeSent } from './viewWork.ts'

type World = ReturnType<typeof createViewWorld>
type Page = Awaited<ReturnType<World['openPage']>>

interface Choice {
  name: string
  target: ViewTarget
  all: readonly ViewTarget[]
  field: string
  value: number
}

const wishes: Readonly<Record<string, (choice: Choice) => ViewIntent>> = {
  create: ({ name }) => ({ kind: 'create', name }),
  duplicate: ({ name, target: source }) => ({ kind: 'duplicate', source, name }),
  rename: ({ name, target }) => ({ kind: 'rename', target, name }),
  delete: ({ target }) => ({ kind: 'delete', target }),
  reorder: ({ all }) => ({ kind: 'reorder', targets: [...all].reverse() }),
  resize: ({ target, field, value }) => ({
    kind: 'saveConfig',
    target,
    changes: { columns: [{ fieldId: field, width: value + 1 }] },
  }),
  sort: ({ target, field, value }) => ({
    kind: 'saveConfig',
    target,
    changes: { query: { sorts: value % 2 ? [{ fieldId: field, direction: 'asc' }] : [] } },
  }),
}
const GOOD = { online: true, refuse: 0, loseAnswers: false }
const BAD = [
  { ...GOOD, loseAnswers: true },
  { ...GOOD, online: false },
  { ...GOOD, refuse: CODE.failed },
]

const step = fc.record({
  who: fc.nat(1),
  what: fc.oneof(
    fc.constantFrom(...Object.keys(wishes)),
    fc.constantFrom('create', 'send', 'hear'),
    fc.constantFrom('wait', 'kill', 'renamed elsewhere', 'deleted elsewhere'),
  ),
  link: fc.constantFrom(GOOD, GOOD, GOOD, ...BAD),
  which: fc.nat(9),
  value: fc.nat(99),
})

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] })
})
afterEach(() => {
  vi.useRealTimers()
})

test('whatever happens on the way, every page ends with the views of the server', async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 40, size: 'max' }), async steps => {
      const world = createViewWorld()
      const pages = [await world.openPage(), await world.openPage()]
      const heard = [0, 0]
      async function hear(who: number) {
        const { viewId, action } = world.events[heard[who]++]?.changes ?? {}
        if (action) await pages[who].views.changed(viewId as string, action as string)
      }

      for (const { who, what, link, which, value } of steps) {
        const { drafts, admit, field } = pages[who]
        Object.assign(pages[who].link, link)
        const name = value % 2 ? 'Plans' : 'Goals'
        const { viewId } = world.views()[which % world.views().length].view
        if (what === 'send') await drafts.runNext()
        else if (what === 'hear') await hear(who)
        else if (what === 'wait') world.time += value * 1000
        else if (what === 'renamed elsewhere') world.ask('view/update', { viewId, name })
        else if (what === 'deleted elsewhere') world.ask('view/delete', { viewId })
        else if (what === 'kill') {
          drafts.dispose()
          pages[who] = await world.openPage()
        } else {
          const all = (await drafts.list()).map(entry => entry.target)
          const choice = { name, target: all[which % all.length], all, field, value }
          // Some wishes can't be fulfilled now, such as the copy of a view that is on its way.
          await admit(wishes[what](choice)).catch(() => {})
        }
      }

      for (const page of pages) Object.assign(page.link, GOOD)
      for (let round = 0; round < 4; round++) {
        world.time += 100_000
        for (const page of pages) await page.run()
      }
      for (const who of pages.keys()) while (heard[who] < world.events.length) await hear(who)
      vi.setSystemTime(Date.now() + 100_000)
      for (const page of pages) {
        await page.views.refreshMetadata()
        await vi.waitFor(() => expectSameViews(world, page), 10_000)
      }
      world.close()
    }),
    randomRuns(40),
  )
})

async function expectSameViews(world: World, { drafts, views, field }: Page): Promise<void> {
  const state = (await drafts.read())!
  expect(state.operations.filter(operation => mayBeSent(state, operation))).toEqual([])
  const entries = await drafts.list(true)
  for (const { target } of entries) if (target.viewId) await views.refresh(target.viewId, true)
  // What the server refused as somebody had deleted the view stays visible here, for people to see.
  const refused = state.operations.filter(isRefused)
  for (const { error } of refused) expect(['VIEW_NOT_FOUND', 'failed']).toContain(error?.code)
  if (refused.length) return
  const shown = (await drafts.list()).map(({ name, config, columns }) => [
    name,
    config.sorts ?? [],
    columns.find(column => column.fieldId === field)?.width,
  ])
  expect(shown).toEqual(
    world
      .views()
      .map(({ view, config, columns }) => [
        view.name,
        config.sorts ?? [],
        columns.find(column => column.fieldId === field)?.width,
      ]),
  )
}
