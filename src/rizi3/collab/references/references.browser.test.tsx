import { act } from 'react'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { openTestContainer } from '../../testing/testContainer.ts'
import { ReferencePanel } from './ReferencePanel.tsx'
import { type ReferenceList, refreshReferences, useReferenceList } from './useReferenceList.ts'

const host = openTestContainer({ _name: 'memo' })

const list = (incoming: ReferenceList['incoming'], ...outgoing: string[]): ReferenceList => ({
  incoming,
  outgoing: outgoing.map(memoId => ({ memoId, title: memoId })),
  incomingTotal: incoming.length,
  outgoingTotal: outgoing.length,
})

test('the panel opens on the side that has links, and leaves places in other memos to the app', async () => {
  const { getByRole, rerender, container } = await render(<ReferencePanel data={list([])} layout="app" />)
  expect(container.textContent).toBe('')
  await rerender(<ReferencePanel data={list([], 'plan')} layout="app" />)
  await expect.element(getByRole('tab', { selected: true })).toHaveTextContent('Links to (1)')

  const position = { anchor: 'AgAA', title: 'Budget', order: 0 }
  const incoming = { memoId: 'seats', title: ' ', positionCount: 1, positions: [position] }
  await rerender(<ReferencePanel data={list([incoming], 'plan')} layout="app" />)
  await getByRole('button', { name: 'Show more Untitled' }).click()
  await getByRole('link', { name: 'Budget' }).click()
  await getByRole('link', { name: 'Untitled' }).click()
  const opened = host.emitted.filter(({ event }) => event === 'editor.memoLink.open')
  expect(opened.map(({ payload }) => payload)).toMatchObject([
    { memoId: 'seats', anchor: 'AgAA' },
    { memoId: 'seats' },
  ])

  await getByRole('tab', { name: 'Links to' }).click()
  await rerender(<ReferencePanel data={list([incoming, { ...incoming, memoId: 'b' }])} layout="app" />)
  await expect.element(getByRole('tab', { selected: true })).toHaveTextContent('Links to (0)')
})

const Titles = () => useReferenceList('memo')?.outgoing.map(({ title }) => title)

test('of two answers that cross, the newer one counts', async () => {
  const answers: ((data: ReferenceList) => void)[] = []
  host.container.request = () =>
    new Promise(answered => {
      answers.push(data => answered({ code: 0, data } as never))
    })
  const { container } = await render(<Titles />)
  act(() => refreshReferences('memo'))
  await act(async () => answers[1](list([], 'new')))
  await act(async () => answers[0](list([], 'old')))
  expect(container.textContent).toBe('new')
})

const Panel = () => {
  const data = useReferenceList('memo')
  return data && <ReferencePanel data={data} layout="app" />
}

test('a title that is no text hides no links', async () => {
  const outgoing = [{ memoId: 'a', title: { text: 'Seats' } }, null, { memoId: 'b', title: 'Plan' }]
  const data = { ...list([]), outgoing, incoming: null, outgoingTotal: 2 }
  host.container.request = async () => ({ code: 0, data }) as never
  const { getByRole } = await render(<Panel />)
  await expect.element(getByRole('link', { name: 'Plan' })).toBeVisible()
  await expect.element(getByRole('link', { name: 'Untitled' })).toBeVisible()
})
