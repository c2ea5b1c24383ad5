/*
 * Plays the backend of meeting cards for one host. Requests and upgraded sockets under `/meetings`
 * change state kept per memo: uploads, failure conditions and running timers. Summaries and the
 * host's made-up sentences don't travel back in the answer but are posted later to the card
 * address of the same host's collaboration service. The live transcript reports its end through a
 * callback, so its summary takes the same path as that of an upload or a retry.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { basename, join } from 'node:path'
import { buffer, json } from 'node:stream/consumers'
import { WebSocketServer } from 'ws'
import type { HostService } from '../../service.ts'
import { sendRange } from '../files/sendRange.ts'
import { madeUpSentence, madeUpSummary } from './madeUp.ts'
import { createTranscripts, type TranscriptConditions } from './transcripts.ts'
import { voiceSample } from './voiceSample.ts'

export const MEETINGS_PATH = '/meetings'
const SUMMARY_RETRY_PATH = '/bff/auth/note/audio/summary/retry'
const VOICEPRINT_PATH = '/call/npc/v1/auth/voiceprint/enroll-annotate'
/** How long the made-up summary takes, in ms. */
const THINKING = 1500

/** What was uploaded for a memo, oldest first. */
export interface MeetingUpload {
  cardId: string
  purpose: string
  bytes: number
  url: string
}

interface UploadConditions {
  failUploads: boolean
}

/**
 * The services of meeting cards: live transcripts, uploads and summaries. People and tests steer those of a memo with
 * requests to `/meetings/MEMO/ACTION`; a GET of `/meetings/MEMO` tells what was uploaded.
 */
export const meetings: HostService = host => {
  const folder = join(host.storageFolder, 'meetings')
  mkdirSync(folder, { recursive: true })
  const uploads = new Map<string, MeetingUpload[]>()
  const conditions = new Map<string, UploadConditions>()
  const hostRecordings = new Map<string, NodeJS.Timeout>()
  const thinking = new Set<NodeJS.Timeout>()
  const sockets = new WebSocketServer({ noServer: true })
  const transcripts = createTranscripts((memo, cardId) =>
    writeSummary(memo, cardId, 'from the live transcript'),
  )

  // Reads the port at each call, since `address()` gives null until the server listens. The memo
  // id is encoded so that a slash in it can't split the path.
  const writeCard = (memo: string, change: object) => {
    const { port } = host.http.address() as AddressInfo
    const body = JSON.stringify(change)
    return fetch(`http://127.0.0.1:${port}/collaboration/${encodeURIComponent(memo)}/card`, {
      method: 'POST',
      body,
    })
  }

  // Returns at once; the card is written 1500 ms later. The voice addresses lead back to the
  // `voices` branch of the route below, whose samples last the 2000 ms stated here.
  function writeSummary(memo: string, cardId: string, source: string) {
    const speakerMatchList = [1, 2, 3].map(voice => ({
      speaker: `Speaker ${voice}`,
      audioUrl: `${MEETINGS_PATH}/voices/${voice}.wav`,
      audioDuration: 2000,
    }))
    const attributes = { summaryContent: madeUpSummary(source), speakerMatchList }
    // A failed write is dropped, because an unhandled rejection would by default end the Node
    // process.
    const timer = setTimeout(() => {
      thinking.delete(timer)
      void writeCard(memo, { cardId, attributes }).catch(() => {})
    }, THINKING)
    thinking.add(timer)
  }

  /** The recorder of the native app: this host has none, so it only makes up what was said. */
  function recordInHost(memo: string, { cardId, status }: { cardId: string; status: string }) {
    const key = `${memo}/${cardId}`
    // Clearing first keeps a repeated RECORDING from running two timers for one card. Any other
    // status just ends the sentences, and STOPPED brings a summary as well.
    clearInterval(hostRecordings.get(key))
    if (status === 'STOPPED') writeSummary(memo, cardId, "from the app's own recording")
    if (status !== 'RECORDING') return
    let count = 0
    hostRecordings.set(
      key,
      setInterval(() => {
        // Fields are evaluated in order and `count++` comes last, so speaker and time still use
        // the old count: first Speaker 1 at 0, then Speaker 2 at 3000.
        const sentence = {
          code: 102,
          segmentId: randomUUID(),
          speaker: `Speaker ${(count % 2) + 1}`,
          speakAt: count * 3000,
          text: madeUpSentence(count++, 'en'),
        }
        void writeCard(memo, { cardId, sentence }).catch(() => {})
      }, 3000),
    )
  }

  async function upload(memo: string, request: IncomingMessage) {
    const { searchParams } = new URL(request.url!, 'http://host')
    const [cardId, purpose] = ['cardId', 'purpose'].map(name => searchParams.get(name) ?? '')
    const sound = await buffer(request)
    // Checked after the sound has arrived, so conditions changed during the upload still count.
    // The refusal goes out with HTTP status 200, and nothing is stored.
    if (conditions.get(memo)?.failUploads) return { status: 'failed', errorMsg: '' }
    const name = `${randomUUID()}.${searchParams.get('extension')}`
    await writeFile(join(folder, name), sound)
    const url = `${MEETINGS_PATH}/files/${name}`
    uploads.set(memo, [...(uploads.get(memo) ?? []), { cardId, purpose, bytes: sound.length, url }])
    if (purpose === 'summary') writeSummary(memo, cardId, 'from the uploaded sound')
    return { status: 'success', url }
  }

  // The body type `never` lets handlers with different bodies share one record; the route casts
  // the parsed JSON to it unchecked.
  const actions: Record<string, (memo: string, body: never) => unknown> = {
    conditions: (memo, change: Partial<UploadConditions & TranscriptConditions>) => {
      // Later spreads win: a change of `refuseWith` alone leaves `failUploads` as it was, or false
      // at first.
      conditions.set(memo, { failUploads: false, ...conditions.get(memo), ...change })
      transcripts.setConditions(memo, change)
    },
    close: (memo, { code }: { code: number }) => transcripts.close(memo, code),
    say: (memo, { text }: { text?: string }) => transcripts.say(memo, text),
    cut: transcripts.cut,
    host: recordInHost,
  }

  host.socket(MEETINGS_PATH, (request, socket, head) =>
    sockets.handleUpgrade(request, socket, head, opened => transcripts.accept(opened, request)),
  )
  host.route(VOICEPRINT_PATH, (_request, response) => answer(response, { code: 0, msg: '', data: null }))
  host.route(SUMMARY_RETRY_PATH, async (request, response) => {
    const { localId, cardId } = (await json(request)) as { localId: string; cardId: string }
    writeSummary(localId, cardId, 'once more')
    answer(response, { code: 0, msg: '', data: null })
  })
  host.route(MEETINGS_PATH, async (request, response) => {
    // `/meetings/plan/say?x=1` becomes `/plan/say`, then `plan` and `say`. Splitting before
    // decoding keeps an encoded slash inside its part. `voices` and `files` are caught first, so
    // they can't serve as memo ids.
    const path = request.url!.slice(MEETINGS_PATH.length).split('?')[0]
    const [memo, action] = path.split('/').slice(1).map(decodeURIComponent)
    if (memo === 'voices')
      return sendRange(request, response, voiceSample(Number.parseInt(action, 10)), 'audio/wav')
    if (memo === 'files') {
      const type = TYPES[action.split('.').at(-1)!] ?? 'audio/webm'
      return sendRange(request, response, await readFile(join(folder, basename(action))), type)
    }
    // Its body is sound, so it must be taken before the next line parses JSON. The other actions
    // need a JSON body, even `cut`, which uses none of it.
    if (action === 'upload') return answer(response, await upload(memo, request))
    if (action) await actions[action](memo, (await json(request)) as never)
    answer(response, uploads.get(memo) ?? [])
  })
  return () => {
    for (const timer of [...hostRecordings.values(), ...thinking]) clearTimeout(timer)
  }
}

function answer(response: ServerResponse, content: unknown) {
  response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(content))
}

const TYPES: Record<string, string> = { m4a: 'audio/mp4', mp4: 'audio/mp4', mp3: 'audio/mpeg' }
