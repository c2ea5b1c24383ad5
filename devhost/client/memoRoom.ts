import { samples } from '../content/samples.ts'
import type { Send } from '../feature.ts'
import { features } from '../features/index.ts'
import type { MemoReport } from '../services/collaboration/server.ts'
import { commandPanel } from './commandPanel.ts'
import { divideRoom } from './divideRoom.ts'
import { hostAnswers } from './hostAnswers.ts'
import { isSampleMemo, readMemoAddress } from './memoAddress.ts'
import { memoCommands } from './memoCommands.ts'
import { openMemoFrame } from './memoFrame.ts'
import { memoSettings } from './memoSettings.ts'
import { trafficLog } from './trafficLog.ts'

/** A memo, open for as many people side by side as the address names. */
export async function openMemoRoom(room: HTMLElement): Promise<() => void> {
  const address = readMemoAddress(location.hash)
  const { stateBase64, conditions } = await readMemo(address.memo)
  const { writers } = address
  const log = trafficLog()
  const sendToAll: Send = (command, payload) => {
    for (const page of pages) page.send(command, payload)
  }
  const ofFeatures = features.flatMap(({ title, buttons }) =>
    buttons ? [[title, buttons(address, sendToAll)]] : [],
  )
  const panel = commandPanel(
    { ...memoCommands(address, conditions, sendToAll), ...Object.fromEntries(ofFeatures) },
    (command, params) => sendToAll(String(command), params),
  )
  const answers = hostAnswers(sendToAll)
  const stage = divideRoom(room, [memoSettings(address, sendToAll), panel, answers.element, log.element])
  stage.classList.add('side-by-side')

  const pages = writers.map(person =>
    openMemoFrame(stage, address, person, stateBase64, (direction, message) => {
      const from = writers.length > 1 ? `${person.key}: ` : ''
      log.add(direction, { ...message, cmdId: `${from}${message.cmdId}` })
      if (direction === 'to app') answers.hear(person.name, message)
    }),
  )
  return () => {
    for (const page of pages) page.close()
  }
}

/** The memo as the server has it. A sample memo is written when it is opened for the first time. */
async function readMemo(memo: string): Promise<MemoReport> {
  const server = `/collaboration/${encodeURIComponent(memo)}`
  const read = async (response: Response) => (await response.json()) as MemoReport
  const report = await read(await fetch(server))
  if (report.stateBase64 || !isSampleMemo(memo)) return report
  const content = samples.flatMap(sample => sample.content)
  return read(await fetch(`${server}/seed`, { method: 'POST', body: JSON.stringify({ content }) }))
}
