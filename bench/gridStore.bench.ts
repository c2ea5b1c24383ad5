/*
 * Times a cell edit in a sorted grid of 20,000 rows, inside a browser page. The page builds store
 * and view, then changes the sorted field round after round. A round covers the optimistic edit,
 * its confirmation and a view snapshot after each, and the median is the figure.
 */
import { type Figure, median } from '../scripts/measure.ts'

const ROWS = 20_000

export const figures: Figure[] = [
  {
    name: 'grid-edit-in-sorted-view',
    limit: 5,
    unit: ' ms',
    async measure({ browser, hostUrl }) {
      const page = await browser.newPage()
      await page.goto(`${hostUrl}email.html`)
      const times = await page.evaluate(async rows => {
        const modules = ['gridStore', 'viewStore'].map(name => `/src/rizi3/grid/core/store/${name}.ts`)
        const { createGridStore } = (await import(
          modules[0]
        )) as typeof import('../src/rizi3/grid/core/store/gridStore.ts')
        const { createViewStore } = (await import(
          modules[1]
        )) as typeof import('../src/rizi3/grid/core/store/viewStore.ts')
        const ids = Array.from({ length: 12 }, (_, place) => `field${place}`)
        const store = createGridStore('t')
        store.setBase({
          kind: 'setFields',
          fields: ids.map(fieldId => ({ fieldId, tableId: 't', name: fieldId, uidt: 'SINGLE_LINE_TEXT' })),
        })
        // Scatters the texts so that sorting has work to do: in the first field row 1 holds text
        // 7919 and row 2 text 5831.
        const records = Array.from({ length: rows }, (_, row) => ({
          rowId: `row${row}`,
          rev: 1,
          ...Object.fromEntries(ids.map((id, place) => [id, `text ${(row * 7919 + place) % 10007}`])),
        }))
        store.setBase({ kind: 'setRecords', records })
        const view = createViewStore(store)
        view.setViewConfig({ sorts: [{ fieldId: ids[0], direction: 'asc' }] })
        view.snapshot()
        const times: number[] = []
        for (let round = 0; round < 60; round++) {
          const start = performance.now()
          // Moves on by 337 rows: round 59 reaches row 19883, so no row is edited twice.
          const rowId = `row${(round * 337) % rows}`
          const seq = store.optimistic('row/updateCells', {
            kind: 'setCells',
            rowId,
            values: { [ids[0]]: `text ${round}` },
          })
          view.snapshot()
          store.confirm(seq)
          view.snapshot()
          times.push(performance.now() - start)
        }
        // Drops the first ten rounds as warm-up, which leaves fifty.
        return times.slice(10)
      }, ROWS)
      await page.close()
      return median(times)
    },
  },
]
