import { getEventTypeByCommandId } from '../../src/rizi3/shell/commandRouting.ts'
import { scopedEvent } from '../../src/rizi3/shell/container.ts'
import { showToast } from '../../src/rizi3/ui/showToast.ts'
import { avatarOf, newToken, type Person } from '../people.ts'
import { openContainerFrame } from './containerFrame.ts'
import type { MemoAddress } from './memoAddress.ts'
import { type Answers, type Device, openNativeFrame } from './nativeFrame.ts'
import { requestServer, type ServerRequest } from './requestServer.ts'
import type { TrafficLog } from './trafficLog.ts'
import { usualAnswers } from './usualAnswers.ts'

type Fields = Record<string, unknown>

/** A memo as one person has it open. */
export interface MemoFrame {
  /** Sends a command the way its host does. "editor.config" changes fields of the configuration. */
  send(command: string, payload?: unknown): void
  close(): void
}

export function openMemoFrame(
  stage: HTMLElement,
  address: MemoAddress,
  person: Person,
  onTraffic: TrafficLog['add'],
): MemoFrame {
  const { view, language } = address
  const isWeb = view === 'web' || view === 'shadow'
  let configuration = firstConfiguration(address, person)
  const answers: Answers = {
    ...usualAnswers(person, language),
    'editor.show.toast': ({ title, type }) => {
      showToast(String(title), type as 'info')
      return { code: 0 }
    },
  }

  const host = isWeb ? openOnTheWeb() : openInTheApp(view)
  return {
    send(command, payload) {
      if (command === 'auth.token.update') {
        host.send(command, { token: newToken(person), expiresAt: Date.now() + 3_600_000 })
      } else if (command === 'editor.config') {
        configuration = { ...configuration, ...(payload as Fields) }
        host.configure()
      } else {
        host.send(command, payload)
      }
    },
    close: host.close,
  }

  function openOnTheWeb() {
    const page = openContainerFrame(stage, {
      page: 'index.html',
      inShadowRoot: view === 'shadow',
      props: configuration,
      request: request => requestServer(person, request as ServerRequest),
      answers,
      onTraffic,
    })
    return {
      send(command: string, payload: unknown) {
        const event = getEventTypeByCommandId(command)!
        page.send(event, event === command ? payload : { commandId: command, payload })
      },
      configure: () => page.send(scopedEvent('props:update', configuration._name), configuration),
      close: page.close,
    }
  }

  function openInTheApp(device: Device) {
    const page = openNativeFrame(stage, { page: 'index.html', device, answers, onTraffic })
    const configure = () => page.send('editor.config', configuration)
    page.frame.addEventListener('load', configure)
    return {
      send: (command: string, payload: unknown) => page.send(command, payload as Fields),
      configure,
      close: page.close,
    }
  }
}

function firstConfiguration({ memo, view, language }: MemoAddress, person: Person) {
  const isWeb = view === 'web' || view === 'shadow'
  return {
    _name: `memo-${person.userId}`,
    docLocalId: memo,
    documentId: `server-${memo}`,
    device: isWeb ? 'PC' : view,
    deviceId: `${view}-${person.userId}`,
    userId: person.userId,
    userName: person.name,
    userColor: person.color,
    avatar: avatarOf(person),
    orgId: 'orvik',
    token: newToken(person),
    wsUrl: `${location.origin.replace('http', 'ws')}/collaboration`,
    lang: language,
  }
}
