import { welcome } from '../content/welcome.ts'
import { commandPanel } from './commandPanel.ts'
import { divideRoom } from './divideRoom.ts'
import { hostAnswers } from './hostAnswers.ts'
import { FIRST_MEMO, readMemoAddress } from './memoAddress.ts'
import { memoCommands } from './memoCommands.ts'
import { openMemoFrame } from './memoFrame.ts'
import { memoSettings } from './memoSettings.ts'
import { trafficLog } from './trafficLog.ts'

/** A memo, open for as many people side by side as the address names. */
export async function openMemoRoom(room: HTMLElement): Promise<() => void> {
  const address = readMemoAddress(location.hash)
  if (address.memo === FIRST_MEMO) await writeWelcome()
  const { writers } = address
  const log = trafficLog()
  const sendToAll = (command: string, payload?: unknown) => {
    for (const page of pages) page.send(command, payload)
  }
  const panel = commandPanel(memoCommands(address, sendToAll), (command, params) =>
    sendToAll(String(command), params),
  )
  const answers = hostAnswers(sendToAll)
  const stage = divideRoom(room, [memoSettings(address), panel, answers.element, log.element])
  stage.classList.add('side-by-side')

  const pages = writers.map(person =>
    openMemoFrame(stage, address, person, (direction, message) => {
      const from = writers.length > 1 ? `${person.userId}: ` : ''
      log.add(direction, { ...message, cmdId: `${from}${message.cmdId}` })
      if (direction === 'to app') answers.hear(person.name, message)
    }),
  )
  return () => {
    for (const page of pages) page.close()
  }
}

async function writeWelcome() {
  const server = `/collaboration/${FIRST_MEMO}`
  const { stateBase64 } = await (await fetch(server)).json()
  if (!stateBase64)
    await fetch(`${server}/seed`, { method: 'POST', body: JSON.stringify({ content: welcome }) })
}
