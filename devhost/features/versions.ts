import { make } from '../client/make.ts'
import type { MemoAddress } from '../client/memoAddress.ts'
import type { HostFeature, Send } from '../feature.ts'
import type { Version } from '../services/collaboration/archive.ts'
import type { MemoReport } from '../services/collaboration/server.ts'

/** The server keeps a version whenever the last person leaves a memo, and here by hand. */
export const versions: HostFeature = {
  title: 'Versions',
  buttons: (memo, send) => [
    { label: 'Keep this version', run: () => void fetch(`${serverOf(memo)}/version`, { method: 'POST' }) },
    { label: 'Compare versions…', run: () => void chooseVersions(memo, send) },
    { label: 'Back to the memo', run: () => send('editor.config', isWeb(memo) ? NO_VERSIONS : {}) },
  ],
}

const NO_VERSIONS = { prevSnapshot: undefined, snapshot: undefined, route: '/' }

const isWeb = ({ view }: MemoAddress) => view === 'web' || view === 'shadow'

const serverOf = ({ memo }: MemoAddress) => `/collaboration/${encodeURIComponent(memo)}`

async function chooseVersions(memo: MemoAddress, send: Send) {
  const { versions } = (await (await fetch(serverOf(memo))).json()) as MemoReport
  const older = versionList('Older version', versions, versions.at(-2))
  const newer = versionList('Newer version', versions, versions.at(-1))
  const dialog = make('dialog', { className: 'version-choice' }, [
    make('form', { method: 'dialog' }, [
      make('label', {}, ['Older version', older]),
      make('label', {}, ['Newer version', newer]),
      make('button', { textContent: 'Compare', value: 'compare', disabled: !versions.length }),
      make('button', { textContent: 'Cancel', value: '' }),
    ]),
  ])
  dialog.onclose = () => {
    dialog.remove()
    const chosen = ({ value }: HTMLSelectElement) => versions.find(({ version }) => version === Number(value))
    if (dialog.returnValue) compare(memo, send, chosen(older), chosen(newer)!)
  }
  document.body.append(dialog)
  dialog.showModal()
}

function versionList(ariaLabel: string, versions: readonly Version[], chosen?: Version): HTMLSelectElement {
  const entries = versions.map(({ version, savedAt }) =>
    make('option', {
      value: String(version),
      textContent: `${version}: ${new Date(savedAt).toLocaleString()}`,
      selected: version === chosen?.version,
    }),
  )
  return make('select', { ariaLabel }, entries)
}

/** The native app has a command for it, the container names the versions in its configuration. */
function compare(memo: MemoAddress, send: Send, older: Version | undefined, newer: Version) {
  if (isWeb(memo)) {
    const snapshots = { prevSnapshot: older?.snapshotBase64, snapshot: newer.snapshotBase64 }
    send('editor.config', { ...snapshots, route: '/diff' })
  } else {
    send('diff.show', { localId: memo.memo, prevSnapshot: older ?? newer, snapshot: newer })
  }
}
