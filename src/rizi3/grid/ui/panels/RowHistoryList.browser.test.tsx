import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { configureGrid } from '../../core/index.ts'
import { createPersonField } from '../cells/personField.ts'
import { column } from '../testing/tableForTests.tsx'
import { RowHistoryList } from './RowHistoryList.tsx'

test('the history of a row names who wrote, and shows changes told as the new value alone or of a former type', async () => {
  configureGrid({ fields: { USER: createPersonField({ load: async () => [{ id: 'u_1', name: 'Mei' }] }) } })
  const due = { uidt: 'DATE', newValue: Date.UTC(2026, 11, 31) }
  const changes = { Name: 'Desk', Pieces: null, Due: due, Gone: 3, __sortKey: 'a' } as never
  const entry = { opId: 'o', opType: 'ROW_CREATE', actorId: 'u_1', ts: 0, rev: 1, rowId: 'r1', tableId: 't' }
  const loadHistory = async () => ({ hasNext: false, size: 1, total: 1, content: [{ ...entry, changes }] })
  const fields = [column('Name'), column('Pieces', 'NUMBER'), column('Due')]
  const { container } = await render(<RowHistoryList fields={fields} loadHistory={loadHistory} />)
  await expect.element(page.getByText('Mei')).toBeVisible()
  const shown = [...container.querySelectorAll('.grid-history-change')].map(each => each.textContent)
  expect(shown).toEqual(['NameDesk', 'PiecesEmpty', 'Due2026-12-31', 'Gone3'])
})
