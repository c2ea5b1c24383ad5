import { getRuntime, t } from '../../core/index.ts'
import type { ShownStore } from '../surface/shownStore.ts'
import { buildCsvMatrix, toCsv } from './buildContent.ts'

/** Saves what a table shows as a CSV file. */
export function exportCsv(store: ShownStore): void {
  const snapshot = store.snapshot()
  const name = (snapshot.name?.trim() || t('memo.database.label')).replace(/[\\/:*?"<>|]/g, '-')
  getRuntime().saveFile?.({
    name: `${name}.csv`,
    mime: 'text/csv;charset=utf-8',
    // Without its mark, Excel takes UTF-8 for another encoding.
    content: `\ufeff${toCsv(buildCsvMatrix(snapshot))}`,
  })
}
