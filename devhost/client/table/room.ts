import { people } from '../../people.ts'
import { commandPanel, type PanelButton } from '../commandPanel.ts'
import { divideRoom } from '../divideRoom.ts'
import { make } from '../make.ts'
import { openFrame } from '../openFrame.ts'
import { trafficLog } from '../trafficLog.ts'
import { readTableAddress, type TableAddress, writeTableAddress } from './address.ts'
import type { Visit } from './page.tsx'

/**
 * A database table, open for as many people side by side as the address names. Whatever happens to a window, a device or the
 * server, nothing that was typed may be lost.
 */
export function openTableRoom(room: HTMLElement): () => void {
  const address = readTableAddress(location.hash)
  const { tableId, writers } = address
  const log = trafficLog()
  const panel = commandPanel({
    'The server': serverButtons(
      tableId,
      writers.map(person => person.userId),
    ),
  })
  const stage = divideRoom(room, [settings(address), panel, log.element])
  stage.classList.add('side-by-side')
  const pages = writers.map(person => {
    const visit: Visit = {
      person,
      tableId,
      log(name, content) {
        const from = writers.length > 1 ? `${person.key}: ` : ''
        log.add('to app', { cmdId: from + name, params: content })
      },
    }
    const page = openFrame(stage, 'devhost/table.html', view => Object.assign(view, { visit }))
    page.frame.className = 'container'
    page.frame.title = person.name
    return page
  })
  return () => {
    for (const page of pages) page.close()
  }
}

function settings(address: TableAddress): HTMLElement {
  const { tableId, writers } = address
  const go = (change: Partial<TableAddress>) => {
    location.hash = writeTableAddress({ ...address, ...change })
  }
  const table = make('input', { value: tableId, onchange: () => go({ tableId: table.value }) })
  const next = people.find(person => !writers.includes(person)) ?? people[0]
  return make('section', { className: 'settings' }, [
    make('label', { className: 'whole' }, ['Table', table]),
    make(
      'div',
      { className: 'whole people', role: 'group', ariaLabel: 'Who is here' },
      people.slice(0, 6).map(person => {
        const isHere = writers.includes(person)
        const others = writers.filter(each => each !== person)
        return make('button', {
          textContent: person.name,
          ariaPressed: String(isHere),
          disabled: isHere && !others.length,
          onclick: () => go({ writers: isHere ? others : [...writers, person] }),
        })
      }),
    ),
    make('a', {
      className: 'button whole',
      href: writeTableAddress({ ...address, writers: [next] }),
      target: '_blank',
      textContent: `Open a second window as ${next.name}`,
    }),
  ])
}

function serverButtons(tableId: string, userIds: readonly string[]): PanelButton[] {
  const steer = (label: string, action: string, content: object = {}): PanelButton => ({
    label,
    run: () =>
      void fetch(`/grid/${encodeURIComponent(tableId)}/${action}`, {
        method: 'POST',
        body: JSON.stringify(content),
      }),
  })
  return [
    steer('Disconnect', 'conditions', { isDown: true }),
    steer('Connect', 'conditions', { isDown: false }),
    steer('Cut the sockets', 'drop'),
    steer('Lose the next answer', 'conditions', { loseAnswers: 1 }),
    steer('Lose the next request', 'conditions', { loseRequests: 1 }),
    steer('Refuse the next write', 'conditions', { refusals: [40300] }),
    steer('Let them only read', 'conditions', { readers: userIds }),
    steer('Let them write', 'conditions', { readers: [] }),
    steer('Hold answers', 'conditions', { holdAnswers: true }),
    steer('Answer', 'conditions', { holdAnswers: false }),
    steer('Add 1,000 rows', 'fill', { rows: 1000 }),
  ]
}
