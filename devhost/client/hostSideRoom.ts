/*
 * Shows one editor page in a choice of four hosts and lets the same actions be tried in each. The
 * two app hosts use a native frame and take plain commands; the two containers take props and
 * scoped or wrapped events. The variables `host`, `language` and `shown` hold the current state:
 * `show` replaces the frame, and the other functions send to whichever frame is current.
 */
import { scopedEvent } from '../../src/rizi3/shell/container.ts'
import { newToken, people } from '../people.ts'
import { commandPanel, type PanelButton } from './commandPanel.ts'
import { openContainerFrame } from './containerFrame.ts'
import { divideRoom } from './divideRoom.ts'
import { LANGUAGES } from './memoAddress.ts'
import { openNativeFrame } from './nativeFrame.ts'
import { requestServer, type ServerRequest } from './requestServer.ts'
import { trafficLog } from './trafficLog.ts'
import { usualAnswers } from './usualAnswers.ts'

const PAGE = 'devhost/hostSide/'
const SUB_APP = 'host-side'

const HOSTS = {
  iPhone: 'App on iOS',
  Android: 'App on Android',
  web: 'Container',
  shadow: 'Container with a shadow root',
}

/** What an editor page and its host say to each other, in each of the hosts. */
export function openHostSideRoom(room: HTMLElement): () => void {
  const [person, other] = people
  const log = trafficLog()
  // Makes a new token on each call, for the first person unless another is given.
  const memo = (docLocalId: string, { userId, name } = person) => ({
    docLocalId,
    userId,
    userName: name,
    token: newToken(person),
  })

  let host: keyof typeof HOSTS = 'iPhone'
  let language: keyof typeof LANGUAGES = 'en'
  let shown: { send(event: string, params?: unknown): void; close(): void }
  const isApp = () => host === 'iPhone' || host === 'Android'

  function show(next: typeof host) {
    // The old frame is closed before the next opens, so one page at most is live on the stage. On
    // the first call there is none yet.
    shown?.close()
    host = next
    const frame = { page: PAGE, answers: usualAnswers(person, language), onTraffic: log.add }
    if (next === 'iPhone' || next === 'Android') {
      const app = openNativeFrame(stage, { ...frame, device: next })
      // An app page gets its memo by message, which has to wait until the page has loaded. A
      // container gets the same memo in its props from the start.
      app.frame.onload = () => configure(memo('first-memo'))
      shown = app
    } else {
      shown = openContainerFrame(stage, {
        ...frame,
        inShadowRoot: next === 'shadow',
        props: { ...memo('first-memo'), _name: SUB_APP, lang: language },
        request: request => requestServer(person, request as ServerRequest),
      })
    }
  }

  function configure(props: object) {
    // Both ways carry the same props; the container's event is scoped to the sub-app's name.
    shown.send(isApp() ? 'editor.config' : scopedEvent('props:update', SUB_APP), props)
  }

  function speak(next: typeof language) {
    // Set before `show` runs, because the new frame's answers are built from it. In an app this
    // also brings back the first memo.
    language = next
    // The app names its language when a page starts and asks for it.
    if (isApp()) show(host)
    else shown.send('host:lang-change', language)
  }

  function pressHeading() {
    // The app takes the command itself, while the container gets it wrapped in a toolbar event.
    const [commandId, payload] = ['editor.block.heading', { level: 2 }]
    if (isApp()) shown.send(commandId, payload)
    else shown.send('toolbar.command.block', { commandId, payload })
  }

  const panel = commandPanel(
    {
      Host: choices(HOSTS, () => host, show),
      Language: choices(LANGUAGES, () => language, speak),
      Messages: [
        { label: 'Open another memo', run: () => configure(memo('second-memo', other)) },
        { label: 'Make a heading', run: pressHeading },
        { label: 'Push a token', cmdId: 'auth.token.update', params: { token: newToken(other) } },
      ],
    },
    (event, params) => shown.send(String(event), params),
  )
  // The stage must exist before `show` is called, since the frame opens in it. The panel can come
  // earlier because its callbacks wait for a press.
  const stage = divideRoom(room, [panel, log.element])
  show(host)
  // Reads `shown` when the room closes, so it closes the latest frame and not the first.
  return () => shown.close()
}

function choices<Value extends string>(
  labels: Record<Value, string>,
  chosen: () => Value,
  choose: (value: Value) => void,
): PanelButton[] {
  // Makes one button per key, in the order of the labels.
  return (Object.keys(labels) as Value[]).map(value => ({
    label: labels[value],
    run: () => choose(value),
    // Asks for the chosen value on each call, so the mark follows a change without new buttons.
    isOn: () => chosen() === value,
  }))
}
