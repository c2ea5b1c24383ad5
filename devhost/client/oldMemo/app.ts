import type { NativeMessage } from '../../../src/bridge/messages.ts'
import type { MemoNames } from '../../../src/memo2/sync/messages.ts'
import type { Person } from '../../people.ts'
import { type Device, type NativeFrame, openNativeFrame } from '../nativeFrame.ts'
import { requestServer, type ServerRequest } from '../requestServer.ts'
import { usualAnswers } from '../usualAnswers.ts'

/** A memo to be opened, as the app hands it to the page. */
export type MemoData = Record<string, unknown> & { id?: string; localId?: string; padId?: string }

export interface MemoApp extends NativeFrame {
  /** Opens a memo and follows its server. */
  show(data: MemoData): void
  /** Loads the page anew, and opens the memo with all that the page reported of it. */
  reopen(): void
  /** Whether the server can be reached. */
  setOnline(isOnline: boolean): void
}

interface Options {
  person: Person
  device: Device
  first: MemoData
  onTraffic(direction: 'to page' | 'to app', message: NativeMessage): void
}

type PadVo = MemoNames & { baseRev: number; oldAtext?: object }

/** The last report of each memo on each phone. What was not saved yet comes back with it. */
const reports = new Map<string, PadVo>()

/** Plays the native app around one page of an old memo: keeps its reports, carries its saves, relays its server. */
export function openMemoApp(stage: HTMLElement, { person, device, first, onTraffic }: Options): MemoApp {
  const pageId = crypto.randomUUID()
  let memo = first
  let isOnline = true
  let socket: WebSocket | undefined

  // The simulated server calls a new memo as the app did.
  const keyOf = ({ id, localId }: MemoNames) => `${device} ${id || localId}`

  /** The memo with all that the page reported of it, unless it is a comparison. */
  function withReport(data: MemoData): MemoData {
    const report = reports.get(keyOf(data))
    const isComparison = (data.padVo as PadVo | undefined)?.oldAtext
    return report && !isComparison ? { ...data, version: 2, padVo: report } : data
  }

  function follow() {
    socket?.close()
    const id = memo.id || memo.localId
    if (!isOnline || !id) return
    const since = (withReport(memo).padVo as PadVo | undefined)?.baseRev ?? 0
    const query = new URLSearchParams({ pageId, since: String(since) })
    socket = new WebSocket(`${location.origin.replace('http', 'ws')}/old-memos/${id}?${query}`)
    socket.onmessage = ({ data }) => frame.send(3082, { data: JSON.parse(data) })
  }

  async function save(request: ServerRequest) {
    const saved = memo
    const answer = (await requestServer(person, { ...request, url: '/old-memos/save' })) as {
      id: string
      padId: string
      messages: object[]
    }
    if (!isOnline) return { code: -1, message: 'The link went down' }
    setTimeout(() => {
      for (const data of answer.messages) frame.send(3083, { data })
    })
    if (memo === saved && !memo.id) {
      memo = { ...memo, id: answer.id, padId: answer.padId }
      follow()
    }
    return { code: 0, data: { statusCode: 0, data: answer } }
  }

  function show(data: MemoData) {
    // The page reports the last words of the memo before.
    frame.send(3004)
    memo = data
    frame.send(3010, { data: withReport(data) })
    follow()
  }

  /** A real phone has keys of its own. Here a page that keeps its caret takes them from the other with the next remote change. */
  function leaveToOther() {
    const focused = document.activeElement
    if (focused instanceof HTMLIFrameElement && focused !== frame.frame) frame.send(3004)
  }

  const usual = usualAnswers(person)
  const frame = openNativeFrame(stage, {
    page: 'memo2.html',
    device,
    onTraffic,
    answers: {
      ...usual,
      3000() {
        frame.view.addEventListener('blur', () => setTimeout(leaveToOther))
        frame.send(3001, { model: 'edit' })
        frame.send(3002, { placeholder: '' })
        // The page before may have saved and reported until now.
        show(memo)
        return undefined
      },
      3011({ padVo }) {
        // The last words of one memo may come when the next one is open already.
        const report = padVo as PadVo
        reports.set(keyOf(report.id || report.localId ? report : memo), report)
        return undefined
      },
      3072: ({ playFlag }) => ({ code: 0, data: { playFlag } }),
      3080: () => ({ code: 0, data: { id: memo.id, localId: memo.localId, title: memo.title, pageId } }),
      1100(params) {
        if (!isOnline) return { code: -1, message: 'The link is down' }
        const request = params as unknown as ServerRequest
        return request.url === '/npc/v1/note/auth/save' ? save(request) : usual[1100](params)
      },
    },
  })

  return {
    ...frame,
    show,
    reopen: () => frame.view.location.reload(),
    setOnline(online) {
      isOnline = online
      follow()
      frame.view.dispatchEvent(new Event(online ? 'online' : 'offline'))
    },
    close() {
      frame.send(1401)
      socket?.close()
      frame.close()
    },
  }
}
