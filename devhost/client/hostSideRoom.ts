import { scopedEvent } from '../../src/rizi3/shell/container.ts'
import { newToken, people } from '../people.ts'
import { commandPanel, type PanelButton } from './commandPanel.ts'
import { openContainerFrame } from './containerFrame.ts'
import { divideRoom } from './divideRoom.ts'
import { type Device, openNativeFrame } from './nativeFrame.ts'
import { requestServer, type ServerRequest } from './requestServer.ts'
import { trafficLog } from './trafficLog.ts'
import { usualAnswers } from './usualAnswers.ts'

const PAGE = 'devhost/hostSide/'
const SUB_APP = 'host-side'

/** What an editor page and its host say to each other, in each of the hosts. */
export function openHostSideRoom(room: HTMLElement): () => void {
  const [person, other] = people
  const log = trafficLog()
  const memo = (docLocalId: string, { userId, name } = person) => ({
    docLocalId,
    userId,
    userName: name,
    token: newToken(person),
  })
  const answers = usualAnswers(person, 'zh-Hans')

  let shown: { send(event: string, params?: Record<string, unknown>): void; close(): void }
  /** What the shown host calls the event with the configuration. */
  let configEvent = ''

  function showInApp(device: Device) {
    shown?.close()
    configEvent = 'editor.config'
    const app = openNativeFrame(stage, { page: PAGE, device, answers, onTraffic: log.add })
    app.frame.onload = () => app.send(configEvent, memo('first-memo'))
    shown = app
  }

  function showInContainer(inShadowRoot: boolean) {
    shown?.close()
    configEvent = scopedEvent('props:update', SUB_APP)
    shown = openContainerFrame(stage, {
      page: PAGE,
      inShadowRoot,
      props: { ...memo('first-memo'), _name: SUB_APP, lang: 'ja-JP' },
      request: request => requestServer(person, request as ServerRequest),
      answers,
      onTraffic: log.add,
    })
  }

  const say = (label: string, event: () => string, params: Record<string, unknown>): PanelButton => ({
    label,
    run: () => shown.send(event(), params),
  })
  const panel = commandPanel(
    {
      Host: [
        { label: 'App on iOS', run: () => showInApp('iPhone') },
        { label: 'App on Android', run: () => showInApp('Android') },
        { label: 'Container', run: () => showInContainer(false) },
        { label: 'Container with a shadow root', run: () => showInContainer(true) },
      ],
      'What it says': [
        say('Open another memo', () => configEvent, memo('second-memo', other)),
        { label: 'Speak Chinese (container)', run: () => shown.send('host:lang-change', 'zh-CN' as never) },
        say('Push a token', () => 'auth.token.update', { token: newToken(other) }),
      ],
    },
    (event, params) => shown.send(String(event), params),
  )
  const stage = divideRoom(room, [panel, log.element])
  showInApp('iPhone')
  return () => shown.close()
}
