import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { column } from '../testing/tableForTests.tsx'
import { RowHistoryList } from './RowHistoryList.tsx'

test('a change that the server tells as the new value alone is shown, too', async () => {
  const changes = { Name: 'Desk', Pieces: null, Gone: 3, __sortKey: 'a' }
  const entry = { opId: 'o', opType: 'ROW_CREATE', actorId: 'mei', ts: 0, rev: 1, rowId: 'r1', tableId: 't' }
  const page = { hasNext: false, size: 1, total: 1, content: [{ ...entry, changes: changes as never }] }
  const fields = [column('Name'), column('Pieces', 'NUMBER')]
  const { container } = await render(
    <RowHistoryList fields={fields} loadHistory={() => Promise.resolve(page)} />,
  )
  const shown = () => [...container.querySelectorAll('.grid-history-change')].map(each => each.textContent)
  await expect.poll(shown).toEqual(['NameDesk', 'PiecesEmpty', 'Gone3'])
})
