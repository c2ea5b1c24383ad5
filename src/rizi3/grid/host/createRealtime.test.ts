import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { createRealtime } from './createRealtime.ts'

const { io } = vi.hoisted(() => ({ io: vi.fn() }))
vi.mock('socket.io-client', () => ({ io }))

test('a server that ends each connection is asked for the next one after ever longer pauses', () => {
  vi.useFakeTimers()
  vi.stubGlobal('location', new URL('https://orvik.test/'))
  updateHostProps({ databaseWsUrl: 'https://orvik.test', userId: 'ada', orgId: 'org', token: 'token' })
  const socket = Object.assign(new EventEmitter(), { connect: vi.fn(), close() {} })
  io.mockReturnValue(socket)
  const connection = createRealtime({ tableId: 'table', clientId: 'page' }, { onOp() {} })
  for (const [at, pause] of [1000, 2000, 4000].entries()) {
    socket.emit('disconnect', 'io server disconnect')
    vi.advanceTimersByTime(pause - 1)
    expect(socket.connect).toHaveBeenCalledTimes(at)
    vi.advanceTimersByTime(1)
    expect(socket.connect).toHaveBeenCalledTimes(at + 1)
  }
  socket.emit('disconnect', 'io server disconnect')
  connection!.close()
  vi.runAllTimers()
  expect(socket.connect).toHaveBeenCalledTimes(3)
})
