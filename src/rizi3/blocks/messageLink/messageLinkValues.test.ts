import { expect, test } from 'vitest'
import { messageLinkLabel, messageLinkTypeLabel, normalizeMessageLinkAttrs } from './messageLinkValues.ts'

const text = (key: string, values?: object) =>
  `${key.split('.').at(-1)}${values ? JSON.stringify(Object.values(values)) : ''}`

test('whatever was stored becomes exact values, and a link that runs something becomes none', () => {
  const values = normalizeMessageLinkAttrs({
    href: ' https://chat.orvik.com/copylink/a ',
    status: '0',
    msgCount: '3.7',
    displayMode: 'poster',
    source: '{"taskType":2,"users":[{"fullName":"Anna"},null,{"fullName":"Mei"}]}',
    preview: { kind: 'hologram', avatarUrl: 'javascript:alert(1)', createTime: -5, text: 7 },
  })
  expect(values).toMatchObject({
    href: 'https://chat.orvik.com/copylink/a',
    status: 0,
    msgCount: 3,
    displayMode: 'card',
    preview: { kind: 'text', avatarUrl: '', createTime: 0, text: '' },
  })
  expect(messageLinkLabel(values, text)).toBe('source[3,"participants[\\"Anna\\",\\"Mei\\"]"]')
  const missing = normalizeMessageLinkAttrs({ ...values, status: 2, source: { groupName: 'Secret' } })
  expect(missing.source.groupName).toBe('')
  expect(messageLinkLabel(missing, text)).toBe('missing')
})

test.each([
  [{ kind: 'audio', durationSeconds: 65.9, text: 'unused' }, 'type["audio"] 1:05'],
  [{ kind: 'chat-history', text: 'Plan' }, 'type["history"] Plan'],
  [{ kind: 'sticker' }, 'type["sticker"]'],
  [{ kind: 'link', text: 'orvik.com' }, 'orvik.com'],
])('a message of %j is named by its kind', (preview, expected) => {
  expect(messageLinkTypeLabel(normalizeMessageLinkAttrs({ preview }).preview, text)).toBe(expected)
})
