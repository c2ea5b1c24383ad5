import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { MissingFileError } from '../shell/retryImport.ts'
import { openTestContainer } from '../testing/testContainer.ts'

const { emitted } = openTestContainer({ docLocalId: 'memo-1' })
const { ErrorBoundary } = await import('./ErrorBoundary.tsx')

const reports = () => emitted.filter(({ event }) => event === 'telemetry.report').map(each => each.payload)
afterEach(() => void emitted.splice(0))
vi.spyOn(console, 'error').mockImplementation(() => {})

function Outline({ broken }: { broken: boolean }) {
  if (broken) throw new Error('no headings')
  return 'Outline'
}

function MissingCard(): never {
  throw new MissingFileError('not found')
}

test('a failure is contained and reported, and forgotten when the reset key changes', async () => {
  const screen = await render(
    <ErrorBoundary resetKey="a">
      <Outline broken />
    </ErrorBoundary>,
  )
  await expect.element(page.getByText('Something went wrong, please try again later.')).toBeVisible()
  expect(reports()).toMatchObject([
    { type: 'EditorSubappCrash', severity: 'fatal', errmsg: 'no headings', extra: { online: true } },
  ])
  const mended = (resetKey: string) => (
    <ErrorBoundary resetKey={resetKey}>
      <Outline broken={false} />
    </ErrorBoundary>
  )
  await screen.rerender(mended('a'))
  await expect.element(page.getByText('Outline')).not.toBeInTheDocument()
  await screen.rerender(mended('b'))
  await expect.element(page.getByText('Outline')).toBeVisible()
})

test('where a file is gone with an older build, a reload is what helps', async () => {
  await render(
    <ErrorBoundary>
      <MissingCard />
    </ErrorBoundary>,
  )
  await expect.element(page.getByRole('alert')).toHaveTextContent('Reload the page')
})

test('an empty fallback shows nothing, and a named failure is reported once for each memo', async () => {
  for (const _ of [1, 2]) {
    const screen = await render(
      <ErrorBoundary fallback={null} reportType="OutlineCrash">
        <Outline broken />
      </ErrorBoundary>,
    )
    expect(screen.container.textContent).toBe('')
  }
  expect(reports()).toMatchObject([{ type: 'OutlineCrash', severity: 'degraded' }])
})
