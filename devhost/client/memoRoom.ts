import { commandPanel } from './commandPanel.ts'
import { divideRoom } from './divideRoom.ts'
import { readMemoAddress } from './memoAddress.ts'
import { memoCommands } from './memoCommands.ts'
import { openMemoFrame } from './memoFrame.ts'
import { memoSettings } from './memoSettings.ts'
import { trafficLog } from './trafficLog.ts'

/** A memo, open for as many people side by side as the address names. */
export function openMemoRoom(room: HTMLElement): () => void {
  const address = readMemoAddress(location.hash)
  const { writers } = address
  const log = trafficLog()
  const sendToAll = (command: string, payload?: unknown) => {
    for (const page of pages) page.send(command, payload)
  }
  const panel = commandPanel(memoCommands(address, sendToAll), (command, params) =>
    sendToAll(String(command), params),
  )
  const stage = divideRoom(room, [memoSettings(address), panel, log.element])
  stage.classList.add('side-by-side')

  const pages = writers.map(person =>
    openMemoFrame(stage, address, person, (direction, message) => {
      const from = writers.length > 1 ? `${person.userId}: ` : ''
      log.add(direction, { ...message, cmdId: `${from}${message.cmdId}` })
    }),
  )
  return () => {
    for (const page of pages) page.close()
  }
}
