import { expect, test } from 'vitest'
import { maskedText } from './maskedText.ts'

test('a log shows what happened, but no token and no endless text', () => {
  const host: Record<string, unknown> = { name: 'host' }
  host.self = host
  const message = {
    cmdId: 'editor.config',
    params: {
      token: 'secret',
      refresh_token: 'secret',
      wsUrl: 'wss://a/?token=secret&b=1',
      state: 'x'.repeat(400),
    },
    host,
  }
  const text = maskedText(message)
  expect(text).toContain('"token":"***","refresh_token":"***","wsUrl":"wss://a/?token=***&b=1"')
  expect(text).toContain('(400 characters)')
  expect(text).not.toContain('secret')
})
