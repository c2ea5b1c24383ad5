import { scopedEvent } from '../../src/rizi3/shell/container.ts'
import { avatarOf, newToken, type Person, people } from '../people.ts'
import { commandPanel, type PanelButton } from './commandPanel.ts'
import { openContainerFrame } from './containerFrame.ts'
import { divideRoom } from './divideRoom.ts'
import { type Device, openNativeFrame } from './nativeFrame.ts'
import { requestServer, type ServerRequest } from './requestServer.ts'
import { type TrafficLog, trafficLog } from './trafficLog.ts'
import { usualAnswers } from './usualAnswers.ts'

type Props = Record<string, unknown>

/** A memo as one person has it open. */
interface OpenMemo {
  send(event: string, payload?: Props): void
  /** Changes the host's configuration. */
  update(change: Props): void
  close(): void
}

const VIEWS = {
  web: 'Web',
  shadow: 'Web, in a shadow root',
  Android: 'Android app',
  iPhone: 'iPhone app',
  iPad: 'iPad app',
}

type View = keyof typeof VIEWS

/** A memo, open for as many people at once as the address names: `#memo/NAME/VIEW/PERSON,PERSON`. */
export function openMemoRoom(room: HTMLElement): () => void {
  const [, memo = 'welcome', view = 'web', writers = people[2].userId] = location.hash.slice(1).split('/')
  const present = writers.split(',').flatMap(id => people.find(person => person.userId === id) ?? [])
  const log = trafficLog()
  let open: OpenMemo[] = []

  const go = (toView: string, to: readonly Person[]) => {
    location.hash = ['memo', memo, toView, to.map(person => person.userId)].join('/')
  }
  const tell = (change: Props) => () => {
    for (const each of open) each.update(change)
  }
  const steer =
    (action: string, content: Props = {}) =>
    () =>
      void fetch(`/collaboration/${memo}/${action}`, { method: 'POST', body: JSON.stringify(content) })

  const renewTokens = () => {
    for (const [at, each] of open.entries()) each.send('auth.token.update', { token: newToken(present[at]) })
  }

  const panel = commandPanel(
    {
      'Who writes': people.slice(0, 5).map(person => {
        const others = present.filter(each => each !== person)
        const isHere = others.length < present.length
        const next = isHere ? others : [...present, person]
        return { label: `${isHere ? '✓ ' : ''}${person.name}`, run: () => next.length && go(view, next) }
      }),
      Where: Object.entries(VIEWS).map(([id, label]) => ({ label, run: () => go(id, present) })),
      'The host': [
        {
          label: 'New token',
          run: renewTokens,
        },
        { label: 'Read-only', run: tell({ forceReadonly: true }) },
        { label: 'Editable', run: tell({ forceReadonly: false }) },
      ] satisfies PanelButton[],
      'The server': [
        { label: 'Cut the links', run: steer('drop') },
        { label: 'Link down', run: steer('conditions', { linkDown: true }) },
        { label: 'Link up', run: steer('conditions', { linkDown: false }) },
        { label: 'Hold acknowledgements', run: steer('conditions', { holdAcknowledgements: true }) },
        { label: 'Acknowledge', run: steer('conditions', { holdAcknowledgements: false }) },
      ] satisfies PanelButton[],
    },
    (cmdId, params) => {
      for (const each of open) each.send(String(cmdId), params)
    },
  )
  const stage = divideRoom(room, [panel, log.element])
  stage.classList.add('side-by-side')
  open = present.map(person => openMemo(stage, memo, view as View, person, log))

  return () => {
    for (const each of open) each.close()
  }
}

function openMemo(stage: HTMLElement, memo: string, view: View, person: Person, log: TrafficLog): OpenMemo {
  const isWeb = view === 'web' || view === 'shadow'
  let props: Props = {
    device: isWeb ? 'PC' : view,
    deviceId: `${view}-${person.userId}`,
    userId: person.userId,
    userName: person.name,
    userColor: person.color,
    avatar: avatarOf(person),
    orgId: 'orvik',
    wsUrl: `${location.origin.replace('http', 'ws')}/collaboration`,
    token: newToken(person),
    docLocalId: memo,
    documentId: `server-${memo}`,
  }
  const add: TrafficLog['add'] = (direction, message) =>
    log.add(direction, { ...message, cmdId: `${person.userId}: ${message.cmdId}` })

  if (!isWeb) {
    const page = openNativeFrame(stage, {
      page: 'index.html',
      device: view as Device,
      answers: usualAnswers(person),
      onTraffic: add,
    })
    const configure = () => page.send('editor.config', props)
    page.frame.addEventListener('load', configure)
    return {
      ...page,
      update(change) {
        props = { ...props, ...change }
        configure()
      },
    }
  }

  const _name = `memo-${person.userId}`
  const page = openContainerFrame(stage, {
    page: 'index.html',
    inShadowRoot: view === 'shadow',
    props: { ...props, _name },
    request: request => requestServer(person, request as ServerRequest),
    answers: { 'auth.token.update': () => ({ token: newToken(person) }) },
    onTraffic: add,
  })
  return {
    ...page,
    update(change) {
      props = { ...props, ...change }
      page.send(scopedEvent('props:update', _name), { ...props, _name })
    },
  }
}
