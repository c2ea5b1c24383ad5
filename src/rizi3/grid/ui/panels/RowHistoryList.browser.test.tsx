import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { configureGrid } from '../../core/index.ts'
import { createPersonField } from '../cells/personField.ts'
import { RowHistoryList } from './RowHistoryList.tsx'

test('the history of a row names who wrote, also in a table without persons', async () => {
  configureGrid({ fields: { USER: createPersonField({ load: async () => [{ id: 'u_1', name: 'Mei' }] }) } })
  const entry = { opId: 'a', opType: 'ROW_CREATE', actorId: 'u_1', ts: 0, rev: 1, rowId: 'r', tableId: 't' }
  const content = [{ ...entry, changes: {} }]
  const loadHistory = async () => ({ hasNext: false, size: 1, total: 1, content })
  await render(<RowHistoryList fields={[]} loadHistory={loadHistory} />)
  await expect.element(page.getByText('Mei')).toBeVisible()
})
