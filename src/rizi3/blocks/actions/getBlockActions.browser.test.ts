import '../../app/features.ts'
import { getSchema } from '@tiptap/core'
import { StarterKit } from '@tiptap/starter-kit'
import { expect, test } from 'vitest'
import { getBlockActions } from './getBlockActions.ts'
import { checkGridTablesSaved } from './gridBlocks.ts'

const ALL = { editable: true, commentAvailable: true, anchorSupported: true }
const READER = { commentAvailable: true, anchorSupported: true }

test.each([
  ['paragraph', {}, ALL, 'copy cut delete copyAnchor convert insert blockquote indentAlign color'],
  ['image', {}, ALL, 'comment copy cut delete copyAnchor'],
  ['image', {}, READER, 'comment'],
  ['mailBlot', {}, ALL, 'comment'],
  ['mailBlot', {}, READER, ''],
  ['subpageIndex', {}, ALL, 'comment delete'],
  ['messageLinkBlot', {}, ALL, 'copy cut delete comment'],
  ['messageLinkBlot', {}, READER, ''],
  ['aiMeetingNote', { recordingStatus: 'RECORDING' }, ALL, 'copyAnchor'],
  ['imageUpload', {}, ALL, ''],
  ['hologram', {}, ALL, ''],
])('%s %j can be handled as its kind allows', (type, attributes, context, expected) => {
  expect([...getBlockActions(type, attributes, context)].join(' ')).toBe(expected)
})

test('a database is copied only when the server knows its table, and the worst reason is told', () => {
  const schema = getSchema([StarterKit])
  const gridTable = (tableId: string, localId: string) => ({
    type: { name: 'gridTable' },
    attrs: { tableId, localId },
  })
  const content = (...tables: object[]) =>
    Object.assign(Object.create(schema.node('doc', null, schema.node('paragraph')).content), {
      descendants: (visit: (node: object) => boolean) => tables.forEach(visit),
    })
  const states = { pending: { terminal: false, pending: true }, dead: { terminal: true, pending: false } }
  const check = (online: boolean, ...tables: object[]) => {
    const identityStatus = (id: string) => states[id as keyof typeof states]
    const answer = checkGridTablesSaved(content(...tables), { online, identityStatus })
    return answer.ok ? 'ok' : answer.reason
  }
  expect(check(true, gridTable('t1', ''))).toBe('ok')
  expect(check(true, gridTable(' ', 'pending'))).toBe('saving')
  expect(check(true, gridTable('', 'pending'), gridTable('', ''))).toBe('unavailable')
  expect(check(false, gridTable('', 'pending'))).toBe('offline')
  expect(check(false, gridTable('', 'pending'), gridTable('', 'dead'))).toBe('failed')
})
