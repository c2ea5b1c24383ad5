import type { HostService } from '../../service.ts'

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

/** The app's memo server, as far as the editor asks it: the memos below one. */
export const memos: HostService = host => {
  host.route('/note/auth/subtree', (request, response) => {
    const memoId = new URL(request.url!, 'http://host').searchParams.get('memoId')
    const answer = memoId
      ? { code: 0, data: { items: MEMOS, isTruncated: false } }
      : { code: 40400, data: null }
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
  })
  return () => {}
}
