import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { openTestBrowser, TestSocket } from '../../testing/testMeeting.ts'
import { TranscriptSession } from './transcriptSession.ts'

let session: TranscriptSession
let states: string[]
let emit: { mock: { calls: unknown[][] } }

beforeEach(() => {
  vi.useFakeTimers()
  openTestBrowser()
  emit = vi.spyOn(hostBus, 'emit')
  const target = { recordingDraft: true }
  session = new TranscriptSession({ cardId: 'card', docLocalId: 'memo', target })
  states = [session.view.state]
  session.subscribe(() => {
    if (states.at(-1) !== session.view.state) states.push(session.view.state)
  })
})
afterEach(() => {
  session.dispose()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const wait = (time: number) => vi.advanceTimersByTimeAsync(time)

async function connect() {
  session.open()
  await wait(0)
}

test('the first connection names the language, and no sound waits for an answer', async () => {
  session.setLanguage('de')
  await connect()
  session.sendFrame(new ArrayBuffer(4))
  expect(new URL(TestSocket.current.url).searchParams.get('lang')).toBe('de')
  expect(TestSocket.current.sent).toEqual([expect.any(ArrayBuffer)])
})

/** The reports of the session, each with its reason. */
const reports = () =>
  emit.mock.calls.flatMap(([event, report]) => {
    if (event !== 'telemetry.report') return []
    const { type, extra } = report as { type: string; extra: { reason?: string } }
    return [[type.replace('TranscriptSession', ''), extra.reason]]
  })

test('a draft that gets another title keeps its transcript, and the service is told without an end', async () => {
  session.setTitle('Plan')
  await connect()
  TestSocket.current.say({ code: 102, text: 'One.' })
  const [first] = TestSocket.opened
  session.setTitle('Plan B')
  await wait(0)
  expect(first.closedWith?.reason).toBeUndefined()
  expect(TestSocket.opened.map(({ url }) => new URL(url).searchParams.get('title'))).toEqual([
    'Plan',
    'Plan B',
  ])
  TestSocket.current.say({ code: 102, text: 'Two.' })
  expect(session.view.messages.map(({ text }) => text)).toEqual(['One.', 'Two.'])
  expect(states).toEqual(['connecting', 'live'])
  expect(reports()).toEqual([])
})

test('nothing is said of the connection before it was there', async () => {
  TestSocket.opensAtOnce = false
  await connect()
  for (let attempt = 0; attempt < 4; attempt++) {
    TestSocket.current.drop(1006)
    await wait(30_000)
  }
  expect(states).toEqual(['connecting'])
  TestSocket.current.open()
  await wait(0)
  expect(states).toEqual(['connecting', 'live'])
})

test('a notice comes when the first reconnect has failed, and stays until a connection is good', async () => {
  await connect()
  await wait(10_000)
  TestSocket.current.drop(1006)
  await wait(1000)
  expect(states).toEqual(['connecting', 'live', 'connecting', 'live'])
  // Each opens, and is closed at once.
  for (const delay of [2000, 4000, 8000]) {
    TestSocket.current.drop(1006)
    await wait(delay)
  }
  expect(states.slice(4)).toEqual(['interrupted'])
  await wait(30_000)
  expect(states.slice(4)).toEqual(['interrupted', 'live'])
  expect(reports()).toContainEqual(['Recovered', 'connection-restored'])
})

test('a service that wants no more attempts is left alone, with its reason', async () => {
  await connect()
  TestSocket.current.drop(4400)
  expect(states).toEqual(['connecting', 'live', 'degraded'])
  expect(reports()).toContainEqual(['Degraded', 'socket-4400-no-retry'])
})
