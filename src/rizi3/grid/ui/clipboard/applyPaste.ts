import { gridTrace, reportError, t } from '../../core/index.ts'
import type { GridCanvas } from '../canvas/gridCanvas.ts'
import { writeOptions } from '../canvas/writeOptions.ts'
import type { TableView } from '../surface/tableView.ts'
import { PASTE_MAX_CELLS, type PastePlan, type PasteRefusal } from './planPaste.ts'

/** Writes a planned paste as one step of the history. Options that it needs come first, and stay after an undo. */
export async function applyPastePlan(
  view: TableView,
  grid: GridCanvas,
  { updates, appends, newFields, newOptions, unparsedCells }: PastePlan,
): Promise<void> {
  const { actions, store } = view
  const unrecorded = { store, actions: actions.unrecorded }
  for (const { fieldId, options } of newOptions) {
    await writeOptions(unrecorded, fieldId, known => [...known, ...options]).catch(error =>
      console.warn('[grid] 粘贴自动建选项失败', fieldId, error),
    )
  }
  const refused = new Set<string>()
  const withoutRefused = (values: object) =>
    Object.fromEntries(Object.entries(values).filter(([fieldId]) => !refused.has(fieldId)))
  const added: string[] = []
  await actions.batch('paste', async together => {
    for (const field of newFields) {
      // Options minted for a field that doesn't exist yet come with it.
      const minted = newOptions.find(each => each.fieldId === field.fieldId)?.options ?? []
      const options = [...(field.colConfig?.options ?? []), ...minted]
      const colConfig = options.length ? { colConfig: { options } } : undefined
      if ((await together.addField({ ...field, ...colConfig })).refused) refused.add(field.fieldId)
    }
    for (const { rowId, values } of updates) {
      const kept = withoutRefused(values)
      if (Object.keys(kept).length) await together.updateCells(rowId, kept)
    }
    for (const values of appends) {
      // An empty cell of a new row leaves what the filter asks for.
      const written = Object.entries(withoutRefused(values)).filter(([, value]) => value !== null)
      const { rowId, refused: isRefused } = await together.addRow({
        ...view.newRow(),
        ...Object.fromEntries(written),
      })
      if (isRefused) break
      added.push(rowId)
    }
    if (added.length) store.keepShown(added)
    grid.notePasted([...updates.map(({ rowId }) => rowId), ...added])
  })
  const report = (kind: 'unsupportedClipboard' | 'limitExceeded', key: string, count: number) =>
    reportError({ kind, step: 'paste', message: t(key, { count }) })
  if (unparsedCells) report('unsupportedClipboard', 'memo.database.paste.partial', unparsedCells)
  if (added.length < appends.length)
    report('limitExceeded', 'memo.database.paste.rowLimit', appends.length - added.length)
  gridTrace('cell:粘贴落地', {
    改行: updates.length,
    新行: `${added.length}/${appends.length}`,
    建列: newFields.length,
    未解析格: unparsedCells,
    队列: store.pendingCount(),
  })
}

const REFUSALS: Readonly<Record<PasteRefusal, string>> = {
  tooLarge: 'memo.database.paste.tooLarge',
  notOurs: 'memo.database.paste.unsupported',
  nothingToWrite: 'memo.database.paste.unmatched',
}

export function reportRefusedPaste(reason: PasteRefusal): void {
  reportError({
    kind: reason === 'tooLarge' ? 'limitExceeded' : 'unsupportedClipboard',
    step: 'paste',
    message: t(REFUSALS[reason], { limit: PASTE_MAX_CELLS }),
  })
}
