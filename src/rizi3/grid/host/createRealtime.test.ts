import { createServer } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { Server } from 'socket.io'
import { expect, test, vi } from 'vitest'
import { updateHostProps } from '../../shell/config/hostConfiguration.ts'
import { GRID_SOCKET_PATH } from '../core/model/contract.ts'
import { createRealtime } from './createRealtime.ts'

test('a server that ends the connection is not asked for another one at once', async () => {
  vi.stubGlobal('location', new URL('http://localhost/'))
  const http = createServer()
  const sockets = new Server(http, { path: GRID_SOCKET_PATH })
  const onConnection = vi.fn(socket => socket.disconnect())
  sockets.on('connection', onConnection)
  const port = await new Promise(resolve => http.listen(0, () => resolve(Object(http.address()).port)))
  updateHostProps({ databaseWsUrl: `http://localhost:${port}`, userId: 'ada', orgId: 'org', token: 'token' })
  const connection = createRealtime({ tableId: 'table', clientId: 'page' }, { onOp() {} })
  await expect.poll(() => onConnection.mock.calls.length).toBeGreaterThan(0)
  await wait(300)
  expect(onConnection).toHaveBeenCalledOnce()
  connection!.close()
  await sockets.close()
})
