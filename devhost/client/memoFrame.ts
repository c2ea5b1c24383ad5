import { getEventTypeByCommandId } from '../../src/rizi3/shell/bus/commandRouting.ts'
import { scopedEvent } from '../../src/rizi3/shell/container.ts'
import { toAppLocale } from '../../src/rizi3/shell/i18n.ts'
import type { Send } from '../feature.ts'
import { features } from '../features/index.ts'
import { avatarOf, deviceOf, guest, newToken, type Person } from '../people.ts'
import { openContainerFrame } from './containerFrame.ts'
import { isDesktop, prepareDesktopPage } from './desktopPage.ts'
import { hostSearch } from './hostSearch.ts'
import { hostToolbar } from './hostToolbar.ts'
import { make } from './make.ts'
import type { MemoAddress } from './memoAddress.ts'
import { type Answers, type Device, openNativeFrame } from './nativeFrame.ts'
import { requestServer, type ServerRequest } from './requestServer.ts'
import type { TrafficLog } from './trafficLog.ts'
import { usualAnswers } from './usualAnswers.ts'

type Fields = Record<string, unknown>

/** What each person wrote that the server hasn't got yet, as `stateBase64`. */
const drafts = new Map<string, string>()

/** A memo as one person has it open. */
export interface MemoFrame {
  /** Sends a command the way its host does. "editor.config" changes fields of the configuration. */
  send(command: string, payload?: unknown): void
  close(): void
}

/** `stateBase64` is the memo as the host knows it; those without an account begin with that. */
export function openMemoFrame(
  stage: HTMLElement,
  address: MemoAddress,
  person: Person,
  stateBase64: string,
  onTraffic: TrafficLog['add'],
): MemoFrame {
  const { view, language } = address
  const isWeb = view === 'web' || view === 'shadow'
  let configuration: Fields & ReturnType<typeof firstConfiguration> = firstConfiguration(address, person)
  for (const feature of features) Object.assign(configuration, feature.configuration?.(address, person))
  const draftKey = `${person.userId} ${address.memo}`
  const draft = drafts.get(draftKey)
  if (draft) configuration.stateBase64 = draft
  if (person === guest) configuration = { ...configuration, ...ofPublicMemo(stateBase64) }
  const sendHere: Send = (command, payload) => host.send(command, payload)
  const toolbar = hostToolbar(language, sendHere)
  const search = hostSearch(sendHere, () => host.page().editor)
  const seat = make('div', { className: isWeb ? 'seat' : 'seat handheld' })
  if (person !== guest) seat.append(toolbar.element, search.element)
  stage.append(seat)
  const answers: Answers = {
    ...usualAnswers(person, language),
    'editor.upgrade.check': () => ({ code: 0, data: { hasUpdate: configuration.hasNewerBuild } }),
    'editor.upgrade.check.request': () => {
      host.send('editor.upgrade.check.response', { hasUpdate: configuration.hasNewerBuild })
      return undefined
    },
    'editor.upgrade.request': () => {
      host.send('editor.upgrade.response', { success: !configuration.refusesUpgrades })
      return undefined
    },
    'editor.package.switch': () =>
      configuration.refusesUpgrades ? { code: -1 } : { code: 0, data: { status: 'done' } },
    'editor.content.changed': ({ isDraft, memoContentVo }) => {
      if (isDraft) drafts.set(draftKey, (memoContentVo as { stateBase64: string }).stateBase64)
      else drafts.delete(draftKey)
      return undefined
    },
    // It also comes when the right to write does.
    'editor.active.change': () => {
      for (const part of [toolbar.element, search.replacing]) part.inert = !host.page().editor?.isEditable
      return undefined
    },
    'editor.selection.change': selection => {
      toolbar.show(selection as never)
      return undefined
    },
    'editor.search.change': found => {
      search.show(found as never)
      return undefined
    },
  }
  for (const feature of features) Object.assign(answers, feature.answers?.(person, address, sendHere))

  const host = isWeb ? openOnTheWeb() : openInTheApp(view)
  return {
    send(command, payload) {
      if (command === 'auth.token.update') {
        host.send(command, { token: newToken(person), expiresAt: Date.now() + 3_600_000 })
      } else if (command === 'editor.config') {
        configuration = { ...configuration, ...(payload as Fields) }
        host.configure()
      } else {
        if (command === 'host:lang-change') toolbar.speak(toAppLocale(payload))
        host.send(command, payload)
      }
    },
    close() {
      host.close()
      seat.remove()
    },
  }

  function openOnTheWeb() {
    const page = openContainerFrame(seat, {
      page: 'index.html',
      inShadowRoot: view === 'shadow',
      props: configuration,
      request: request => requestServer(person, request as ServerRequest),
      answers,
      onTraffic,
      prepare: isDesktop ? prepareDesktopPage : undefined,
    })
    /** As the container does before it closes the page. */
    function askForUnsentEdits() {
      const { _name, documentId: memoId, docLocalId: localId } = configuration
      const question = { _source: _name, requestId: 'host', memoId, localId, offlineSyncProtocol: 1 }
      page.send(scopedEvent('editor.offline.flush.request', _name), question, answer =>
        onTraffic('to app', { cmdId: 'editor.offline.flush.response', params: answer as Fields }),
      )
    }
    return {
      send(command: string, payload: unknown) {
        if (command === 'editor.offline.flush.request') return askForUnsentEdits()
        const event = getEventTypeByCommandId(command)!
        page.send(event, event === command ? payload : { commandId: command, payload })
      },
      configure: () => page.send(scopedEvent('props:update', configuration._name), configuration),
      page: () => page.frame.contentWindow!,
      close: page.close,
    }
  }

  function openInTheApp(device: Device) {
    const scroll = ({ top }: Fields) => {
      page.view.scrollBy({ top: Number(top), behavior: 'smooth' })
      return undefined
    }
    const page = openNativeFrame(seat, {
      page: 'index.html',
      device,
      answers: { ...answers, 'editor.content.scroll.to': scroll },
      onTraffic,
    })
    const configure = () => page.send('editor.config', configuration)
    let isWriting = true
    const send = (command: string, payload: unknown) => {
      if (command === 'editor.editable') isWriting = (payload as Fields).editable === true
      page.send(command, payload as Fields)
    }
    page.frame.addEventListener('load', () => {
      configure()
      page.view.addEventListener('click', ({ clientX: left, clientY: top }) => {
        if (!isWriting) send('editor.editable', { editable: true, top, left })
      })
    })
    return { send, configure, page: () => page.view, close: page.close }
  }
}

/** Fields that this host leaves empty. Most hosts send them all the same. */
const NOT_SET: Fields = {
  cardId: null,
  displayEditor: null,
  editMode: null,
  route: null,
  fromType: null,
  readonly: '',
  scene: '',
  anchor: '',
  appendHtml: '',
  initComponents: null,
  currentStateBase64: '',
}

function firstConfiguration({ memo, view, language }: MemoAddress, person: Person) {
  const isWeb = view === 'web' || view === 'shadow'
  return {
    ...NOT_SET,
    _name: `memo-${person.userId}`,
    docLocalId: memo,
    documentId: `server-${memo}`,
    device: isWeb ? 'PC' : view,
    appVersion: isWeb ? undefined : '9.2.0',
    deviceId: deviceOf(person),
    accountId: `account-${person.userId}`,
    userId: person.userId,
    userName: person.name,
    userColor: person.color,
    avatar: avatarOf(person),
    orgId: 'orvik',
    // 1 may let others into the memo. Apps leave it empty for whoever may write.
    auth: isWeb ? 1 : '',
    token: newToken(person),
    wsUrl: `${location.origin.replace('http', 'ws')}/collaboration`,
    databaseWsUrl: location.origin,
    lang: language,
    /** Known to the host alone. */
    hasNewerBuild: true,
    refusesUpgrades: false,
  }
}

/** What differs for somebody without an account. */
function ofPublicMemo(stateBase64: string) {
  return {
    route: '/preview',
    publicReadOnly: true,
    stateBase64,
    userId: '',
    orgId: '',
    avatar: '',
    token: '',
  }
}
