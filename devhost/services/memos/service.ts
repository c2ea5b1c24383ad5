/*
 * Answers the editor's questions about memos with fixed samples, except for outgoing links, which
 * are read from the memo itself. For those it fetches the memo's Yjs state from the collaboration
 * service of the same host, decodes it and collects the link elements. Ids may carry the prefix
 * `server-`, which the link list and the redirect cut off to get the local id. Web addresses of
 * memos are redirected to the host's own page.
 */
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import * as Y from 'yjs'
import { encodeAnchorLink, hashAnchorText } from '../../../src/rizi3/collab/anchorLinks/anchorLinkFormat.ts'
import type { ReferenceList } from '../../../src/rizi3/collab/references/useReferenceList.ts'
import type { HostService } from '../../service.ts'
import { COLLABORATION_PATH } from '../collaboration/service.ts'

const MEMOS = [
  {
    id: 'plan',
    title: 'Before the doors open',
    children: [
      { id: 'lease', title: 'Budget and contracts', children: [{ id: 'deposit', title: 'The deposit' }] },
      { id: 'tasks', title: '', fromType: 7 },
    ],
  },
  { id: 'first-day', title: 'The first day', children: [{ id: 'standup', title: '', fromType: 6 }] },
  { id: 'seats', title: '大阪オフィス 座席表' },
]

/** Two memos that link to every sample memo. */
const INCOMING: ReferenceList['incoming'] = [
  {
    memoId: 'server-sample-plan',
    title: 'Before the doors open',
    positionCount: 2,
    positions: ['Opening day', 'Budget'].map((title, order) => ({ title, order, anchor: anchorOf(title) })),
  },
  { memoId: 'server-sample-seats', title: ' ', positionCount: 1 },
]

/** The app's memo server, as far as the editor asks it: the memos below one, and the links between memos. */
export const memos: HostService = host => {
  // A missing or empty `memoId` gives code 40400 in the body, while the HTTP status stays 200. Any
  // other id gets the same tree.
  host.route('/note/auth/subtree', (request, response) => {
    const memoId = new URL(request.url!, 'http://host').searchParams.get('memoId')
    const answer = memoId
      ? { code: 0, data: { items: MEMOS, isTruncated: false } }
      : { code: 40400, data: null }
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
  })
  host.route('/note/auth/reference/list', async (request, response) => {
    const { memoId } = (await json(request)) as { memoId: string }
    const localId = memoId.replace(/^server-/, '')
    const { port } = host.http.address() as AddressInfo
    const memo = await fetch(`http://127.0.0.1:${port}${COLLABORATION_PATH}/${encodeURIComponent(localId)}`)
    const { stateBase64 } = (await memo.json()) as { stateBase64: string }
    const outgoing = memosLinkedIn(stateBase64)
    // `server-sample-plan` has become `sample-plan` here and gets both incoming memos; `plan` gets
    // none.
    const incoming = localId.startsWith('sample') ? INCOMING : []
    const data = { incoming, outgoing, incomingTotal: incoming.length, outgoingTotal: outgoing.length }
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ code: 0, data }))
  })
  // The web address of a memo.
  host.route('/memo/', (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://host')
    const memo = pathname.slice('/memo/'.length).replace(/^server-/, '')
    // `/memo/server-plan?anchor=x` leads to `/devhost/#memo/plan/web//en/x`.
    const place = searchParams.has('anchor') ? `/web//en/${searchParams.get('anchor')}` : ''
    response.writeHead(302, { location: `/devhost/#memo/${memo}${place}` }).end()
  })
  return () => {}
}

function memosLinkedIn(stateBase64: string): ReferenceList['outgoing'] {
  const memo = new Y.Doc()
  // A memo without state stays an empty document, which gives an empty list.
  if (stateBase64) Y.applyUpdate(memo, Buffer.from(stateBase64, 'base64'))
  const links = memo
    .getXmlFragment('default')
    .createTreeWalker(each => each instanceof Y.XmlElement && each.nodeName === 'memoLinkBlot')
  // Keyed by id, so a memo linked twice is listed once, at the place of its first link and with
  // the title of its last.
  const titles = new Map<string, string>()
  for (const link of links) {
    const { memoId, title = '' } = (link as Y.XmlElement).getAttributes()
    if (memoId) titles.set(memoId, title)
  }
  return [...titles].map(([memoId, title]) => ({ memoId, title }))
}

/** A link to wherever these words stand. */
function anchorOf(words: string): string {
  // No block ids are given, so the words are described by length and hash alone: `Budget` has
  // length 6. `INCOMING` calls this while the module loads, which works because function
  // declarations are hoisted.
  return encodeAnchorLink({
    startBlockId: null,
    endBlockId: null,
    startOffset: 0,
    endOffset: 0,
    textLength: words.length,
    textHash: hashAnchorText(words),
    hasAtom: false,
  })
}
