import { afterEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { MeetingCardAttributes } from '../block/attributes.ts'
import { CardHeader } from './CardHeader.tsx'
import type { MeetingCardControl } from './control.ts'

afterEach(() => document.body.replaceChildren())

test('whoever starts a meeting with a key can pause it and go on with the next ones', async () => {
  const header = (phase: 'new' | 'recording' | 'paused', isStarting = false) => {
    const recording =
      phase === 'new' ? null : { status: phase === 'paused' ? 'PAUSED' : 'RECORDING', duration: 0 }
    const control = { recording, handlePause() {} } as unknown as MeetingCardControl
    const attributes = {} as MeetingCardAttributes
    const common = { phase, control, attributes, isStarting, canRecord: true, menu: null }
    return <CardHeader {...common} onStart={() => {}} />
  }
  const { rerender } = await render(header('new'))
  const button = (name: string) => page.getByRole('button', { name })
  ;(button('Start').element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await rerender(header('new', true))
  await rerender(header('recording'))
  await expect.element(button('Pause')).toHaveFocus()
  await userEvent.keyboard(' ')
  await rerender(header('paused'))
  await expect.element(button('Continue')).toHaveFocus()
})
