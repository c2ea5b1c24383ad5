import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { registerLayoutCommands } from '../../app/layout/layoutCommands.ts'
import { openTestContainer } from '../../testing/testContainer.ts'
import { DatabasePageContainer } from './DatabasePageContainer.tsx'

test('a host that draws the outline is told how a database stands on the page', async () => {
  const host = openTestContainer({ _name: 'memo' })
  const reports = () =>
    host.emitted.flatMap(({ event, payload }) => (event === 'editor.layout.outline.change' ? [payload] : []))
  const end = registerLayoutCommands()
  const page = await render(
    <DatabasePageContainer embedded scene="web">
      Rows
    </DatabasePageContainer>,
  )
  expect(reports()).toEqual([])

  host.send('toolbar.command.atomic', { commandId: 'editor.layout.outline.get' })
  await expect
    .poll(() => reports().at(-1))
    .toMatchObject({ mode: 'icon', reservedWidth: 0, paddingLeft: expect.any(Number) })

  await page.unmount()
  expect(reports().at(-1)).toMatchObject({ reservedWidth: 0 })
  expect(reports().at(-1)).not.toHaveProperty('mode')
  end()
})
