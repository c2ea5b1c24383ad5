import { htmlMemo, oldMemos } from '../../content/oldMemos.ts'
import { people } from '../../people.ts'
import { commandPanel, type PanelButton } from '../commandPanel.ts'
import { divideRoom } from '../divideRoom.ts'
import { make } from '../make.ts'
import { trafficLog } from '../trafficLog.ts'
import { type MemoApp, openMemoApp } from './app.ts'
import { nativeCommands } from './commands.ts'
import { fetchMemo } from './server.ts'

/** An old memo, open on two phones at once: `#old-memo/ID`. */
export async function openOldMemoRoom(room: HTMLElement): Promise<() => void> {
  const [, id = 'trip'] = location.hash.slice(1).split('/')
  const log = trafficLog()
  const memo = await fetchMemo(id)
  const target = make('select', { ariaLabel: 'Send to' }, [
    make('option', { textContent: 'The left page', value: '0' }),
    make('option', { textContent: 'The right page', value: '1' }),
  ])
  const chosen = () => apps[Number(target.value)]
  const on = (label: string, run: (app: MemoApp) => void): PanelButton => ({
    label,
    run: () => run(chosen()),
  })

  const panel = commandPanel(
    {
      Memos: Object.keys(oldMemos).map(
        (name): PanelButton => ({ label: name, run: () => location.assign(`#old-memo/${name}`) }),
      ),
      Phone: [
        on('Reopen from its reports', app => app.reopen()),
        on('Go offline', app => app.setOnline(false)),
        on('Go online', app => app.setOnline(true)),
        on('Compare with the start', async app => app.show(await fetchMemo(id, 1))),
        on('New memo', app => app.show({ localId: crypto.randomUUID(), version: 2, NoteCType: 'edit' })),
        ...(['edit', 'preview', 'bodyHtml', 'clearContent'] as const).map(NoteCType =>
          on(`Older form, ${NoteCType}`, app =>
            app.show({ localId: crypto.randomUUID(), body: htmlMemo, NoteCType }),
          ),
        ),
      ],
      ...nativeCommands,
    },
    (cmdId, params) => chosen().send(cmdId, params),
  )
  const stage = divideRoom(room, [make('section', {}, [target]), panel, log.element])
  stage.classList.add('side-by-side')
  const apps = (['iPhone', 'Android'] as const).map((device, at) =>
    openMemoApp(stage, { person: people[at], device, first: memo, onTraffic: log.add }),
  )
  return () => {
    for (const app of apps) app.close()
  }
}
