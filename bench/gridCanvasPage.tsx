import { createRoot } from 'react-dom/client'
import { configureGrid, gridSessions } from '../src/rizi3/grid/core/index.ts'
import { demoFields, demoRows } from '../src/rizi3/grid/core/server/demoTable.ts'
import { createGridServer } from '../src/rizi3/grid/core/server/gridServer.ts'
import { buildColumns } from '../src/rizi3/grid/ui/canvas/columns.ts'
import { createWidget } from '../src/rizi3/grid/ui/canvas/createWidget.ts'
import { DatabaseSurface } from '../src/rizi3/grid/ui/surface/DatabaseSurface.tsx'

// What gridCanvas.bench.ts runs inside the page: a large table as people have it, and the widget alone.

export type Side = 'ours' | 'bare'

const TABLE = 'large'
const SIZE = { width: 1200, height: 700 }
const painted = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))

export async function openBenchCanvas(rows: number) {
  let isOnline = true
  Object.defineProperty(navigator, 'onLine', { configurable: true, get: () => isOnline })
  const server = createGridServer({ manners: { seed: { fields: demoFields, rows: demoRows } } })
  const ask = (url: string, body: object) =>
    server.request({ url, body: body as Record<string, unknown> }, { userId: 'ada', rightTo: () => 'edit' })
  ask('/note/auth/grid/table/get', { tableId: TABLE })
  const fields = server.state.tables.get(TABLE)!.fields
  const [formula] = fields.filter(field => field.uidt === 'FORMULA')
  for (const name of ['Second', 'Third'])
    ask('/note/auth/grid/field/create', {
      tableId: TABLE,
      name,
      uidt: 'FORMULA',
      colConfig: formula.colConfig,
    })
  for (let row = demoRows.length; row < rows; row++) {
    const cells = demoRows[row % demoRows.length].flatMap((value, place) =>
      value === '' || value == null ? [] : [[fields[place].fieldId, place ? value : `${value} ${row}`]],
    )
    ask('/note/auth/grid/row/create', { tableId: TABLE, data: Object.fromEntries(cells) })
  }
  configureGrid({ request: async ({ url, data }) => ask(url, structuredClone(data) as object) })

  const place = document.createElement('div')
  Object.assign(place.style, { width: `${SIZE.width}px`, marginInlineStart: '60px' })
  document.body.replaceChildren(place)
  createRoot(place).render(<DatabaseSurface tableId={TABLE} readonly={false} maxRows={18} />)
  const session = () => gridSessions.peek(gridSessions.active()[0])!
  do await new Promise(resolve => setTimeout(resolve, 200))
  while (!gridSessions.active().length || session().store.snapshot().allRecords.length < rows)
  await new Promise(resolve => setTimeout(resolve, 2000))
  // Only what people wait for is measured, not what is sent afterwards.
  isOnline = false

  const { fields: shown, allRecords } = session().store.snapshot()
  const box = document.createElement('div')
  Object.assign(box.style, { width: `${SIZE.width}px`, height: `${19 * 36}px` })
  document.body.append(box)
  const widget = createWidget(box, {
    columns: buildColumns(shown, { isEditable: true }),
    fieldCount: () => shown.length,
    isStatic: false,
    mayResizeRow: () => false,
    rowHeights: () => [],
  })
  const records = [...allRecords]
  widget.setRecords([...records])
  await painted()
  const canvases = { ours: place.querySelector('canvas')!, bare: box.querySelector('canvas')! }
  const atTop: Partial<Record<Side, string>> = {}

  return {
    async scroll(side: Side) {
      atTop[side] ??= canvases[side].toDataURL()
      const { left, top } = canvases[side].getBoundingClientRect()
      const at = { clientX: left + 60, clientY: top + 90, deltaY: 120, bubbles: true, cancelable: true }
      canvases[side].dispatchEvent(new WheelEvent('wheel', at))
      await painted()
    },

    isScrolled: (side: Side) => canvases[side].toDataURL() !== atTop[side],

    /** A letter is typed into the selected cell: the Enter after it is what is measured. */
    async type(round: number) {
      const input = place.querySelector<HTMLTextAreaElement>('.grid-cell-input')!
      if (!round) {
        const { left, top } = canvases.ours.getBoundingClientRect()
        const at = { clientX: left + 60, clientY: top + 54, bubbles: true, button: 0, pointerId: 1 }
        for (const type of ['pointermove', 'pointerdown', 'pointerup', 'click'])
          canvases.ours.dispatchEvent(new PointerEvent(type, at))
        await painted()
      }
      input.focus()
      input.value = `typed ${round}`
      input.dispatchEvent(new InputEvent('input', { bubbles: true }))
      await painted()
    },

    async commit(side: Side, round: number) {
      if (side === 'ours') {
        const input = place.querySelector<HTMLTextAreaElement>('.grid-cell-input')!
        const key = { key: 'Enter', bubbles: true, cancelable: true }
        input.dispatchEvent(new KeyboardEvent('keydown', key))
      } else {
        const changed = { ...records[round], [shown[0].fieldId]: `typed ${round}` }
        widget.updateRecords([changed], [round])
      }
      await painted()
    },

    edited: () =>
      session()
        .store.snapshot()
        .allRecords.filter(each => String(each[shown[0].fieldId]).startsWith('typed')).length,
  }
}
