import { createRecoveryOwner } from '../../src/rizi3/grid/core/server/recoveryOwner.ts'
import type { LifecycleRequest } from '../../src/rizi3/grid/host/block/databaseLifecycle.ts'
import { toggle } from '../client/commandPanel.ts'
import { gridPanels } from '../client/databases/gridPanels.ts'
import { createUploadQueue, type HandedOff, uploadWrite } from '../client/databases/uploadQueue.ts'
import { openHostPanel } from '../client/hostPanel.ts'
import { make } from '../client/make.ts'
import type { HostFeature } from '../feature.ts'
import type { Person } from '../people.ts'

/** What the host knows and does as long as its own page is open, whatever happens to the memos in it. */
const host = {
  keepsEdits: false,
  holdsUploads: false,
  refusesTableChanges: false,
  /** The table that was shown last. */
  tableId: '',
  /** The table that anonymous readers can't see. */
  closedTableId: '',
}
const queue = createUploadQueue()
const owners = new Map<string, ReturnType<typeof createRecoveryOwner>>()
const suspended = new Set<string>()

const SCOPE = 'development'

function ownerOf(taskKey: unknown) {
  const key = String(taskKey)
  if (!owners.has(key)) owners.set(key, createRecoveryOwner())
  return owners.get(key)!
}

/** The server's id of a table. Pages keep it in the storage that they share with this host. */
function serverIdOf(tableId: string): string {
  const lists = Object.keys(localStorage).filter(key => key.startsWith('orvik_grid_table_ids_'))
  const ids = Object.assign({}, ...lists.map(key => JSON.parse(localStorage[key])))
  return ids[tableId] ?? tableId
}

let uploading = Promise.resolve()

/** Brings everything that the host has taken over to the server, one write after another. */
function uploadAll(person: Person) {
  uploading = uploading.then(async () => {
    for (const owner of owners.values()) {
      for (let task = owner.next(); task && !host.holdsUploads; task = owner.next()) {
        task.answered(await uploadWrite(person, task.url, task.body))
      }
    }
  })
}

export const databases: HostFeature = {
  title: 'Databases',
  configuration: (_memo, person) => ({
    gridQueueProtocol: 2,
    gridQueue: queue.copy(),
    ...(host.keepsEdits && { gridOfflineScope: `${SCOPE}-${person.userId}` }),
  }),
  buttons: ({ writers }, send) => [
    toggle(
      'Keep unsent edits of closed pages',
      isOn => {
        host.keepsEdits = isOn
        send('editor.config', { gridOfflineScope: isOn ? `${SCOPE}-${writers[0].userId}` : '' })
      },
      host.keepsEdits,
    ),
    { label: 'Take unsent edits over', run: () => send('editor.offline.flush.request', {}) },
    {
      label: 'Move unsent edits to the upload queue',
      run: () => send('editor.grid.queue', { tableId: host.tableId, ordered: true, viewManagement: true }),
    },
    toggle(
      'Hold uploads',
      isOn => {
        host.holdsUploads = isOn
        queue.hold(isOn)
        if (isOn) return
        queue.resume(writers[0], send)
        uploadAll(writers[0])
      },
      host.holdsUploads,
    ),
    {
      label: 'Look at what waits here',
      run() {
        const waiting = {
          'Upload queue': queue
            .copy()
            .flatMap(({ ops }) => ops.map(({ kind, status }) => `${kind}: ${status}`)),
          'Taken over': [...owners].map(([key, owner]) => `${key}: ${owner.size()}`),
          'Stopped tables': [...suspended],
        }
        openHostPanel('In the host', [make('pre', { textContent: JSON.stringify(waiting, null, 2) })])
      },
    },
    toggle(
      'Refuse to delete tables',
      isOn => {
        host.refusesTableChanges = isOn
      },
      host.refusesTableChanges,
    ),
    toggle(
      'Close the table to anonymous readers',
      isClosed => {
        host.closedTableId = isClosed ? host.tableId : ''
        const body = JSON.stringify({ isPublic: !isClosed })
        void fetch(`/grid/${serverIdOf(host.tableId)}/conditions`, { method: 'POST', body })
      },
      host.closedTableId === host.tableId && host.tableId !== '',
    ),
    {
      label: 'Open the table as a page',
      run: () =>
        send('editor.config', { fromType: 11, documentId: serverIdOf(host.tableId), docLocalId: '' }),
    },
    {
      label: 'Open a new database',
      run: () =>
        send('editor.config', {
          fromType: 11,
          documentId: '',
          docLocalId: crypto.randomUUID(),
          docName: 'New',
        }),
    },
  ],
  answers: (person, { view }, send) => ({
    ...(view !== 'web' && view !== 'shadow' && gridPanels(send)),
    'editor.grid.schema'({ tableId }) {
      host.tableId = String(tableId)
      return undefined
    },
    'editor.grid.queue'(answer) {
      if ('ops' in answer) queue.take(person, answer as unknown as HandedOff, send)
      return undefined
    },
    'editor.grid.recovery.state': question => answerRecovery('state', question, person),
    'editor.grid.recovery.handoff': question => answerRecovery('handoff', question, person),
    'editor.database.lifecycle.request'(message) {
      const { requestId, operationId, phase, tableIds = [] } = message as unknown as LifecycleRequest
      const isRefused = host.refusesTableChanges && phase === 'prepare'
      if (phase === 'prepare' && !isRefused) for (const tableId of tableIds) suspended.add(tableId)
      if (phase === 'commit' || phase === 'cancel') suspended.clear()
      send('editor.database.lifecycle.reply', {
        requestId,
        operationId,
        success: !isRefused,
        ...(isRefused && { error: 'REFUSED_BY_HOST' }),
        snapshot: { suspendedIds: [...suspended] },
      })
      return undefined
    },
  }),
}

function answerRecovery(kind: 'state' | 'handoff', question: Record<string, unknown>, person: Person) {
  const { requestId, offlineSyncProtocol, taskKey } = question
  const answer = ownerOf(taskKey).hear(kind, structuredClone(question))
  uploadAll(person)
  return { code: 0, requestId, offlineSyncProtocol, ...answer }
}
