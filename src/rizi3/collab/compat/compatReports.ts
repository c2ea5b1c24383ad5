import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import type { UnknownTypeInfo } from '../../shell/editorStore.ts'
import { reportTelemetry } from '../../shell/services/telemetry.ts'
import type { UnknownAttribute } from './unknownTypes.ts'
import type { UpgradeAvailability } from './upgradeAvailability.ts'

/** The same thing is told once a day. */
const WINDOW = 86_400_000
const STORAGE_KEY = 'memoCompatReports'
const MOST_KEYS = 50
/** Of a long list, so many items are told. */
const MOST_ITEMS = 20

const reported = new Map<string, number>()

/** Whether something may be reported now, because it wasn't within the window. Answers yes once. */
export function allowCompatReport(key: string, window = WINDOW): boolean {
  const now = Date.now()
  const isRecent = (time = Number.NEGATIVE_INFINITY) => now - time < window
  if (isRecent(reported.get(key))) return false
  try {
    const times: Record<string, number> = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}')
    if (isRecent(times[key])) return false
    const entries = Object.entries({ ...times, [key]: now }).sort(([, one], [, other]) => one - other)
    const kept = entries.length > MOST_KEYS ? entries.slice(Math.floor(entries.length / 2)) : entries
    localStorage.setItem(STORAGE_KEY, JSON.stringify(Object.fromEntries(kept)))
  } catch {
    // A browser that keeps nothing gets a report each time.
  }
  reported.set(key, now)
  return true
}

interface UnknownOnLatest extends Pick<UpgradeAvailability, 'from' | 'detail'> {
  nodes: readonly UnknownTypeInfo[]
  /** Where the memo was shown. */
  scene: string
}

/** Tells that a memo holds what even the newest build can't show. */
export function reportUnknownNodeOnLatest({ nodes, scene, from, detail }: UnknownOnLatest) {
  const { orgId = '', docLocalId = '' } = getHostProps() ?? {}
  if (!allowCompatReport(['latest', orgId, docLocalId, buildIdentity()].join('|'))) return
  const items = nodes.slice(0, MOST_ITEMS)
  const nodeCount = nodes.filter(({ kind }) => kind === 'node').length
  const reply = (typeof detail === 'object' && detail !== null ? detail : {}) as Record<string, unknown>
  reportTelemetry({
    category: 'editor',
    type: 'UnknownNodeOnLatest',
    scene: 'compat_unknown_node_no_update',
    severity: 'degraded',
    errmsg: items.map(({ kind, name }) => `${kind}:${name}`).join(),
    extra: {
      names: items.map(({ name }) => name),
      unknownCount: nodes.length,
      nodeCount,
      markCount: nodes.length - nodeCount,
      truncated: nodes.length > MOST_ITEMS,
      viewScene: scene,
      checkFrom: from,
      checkReason: reply.reason,
      remoteVersion: reply.remoteVersion,
      ...build(),
    },
  })
}

export function reportUnknownNodeAttrs(attributes: readonly UnknownAttribute[]) {
  if (!attributes.length) return
  const all = attributes.map(({ node, attr }) => `${node}.${attr}`).sort()
  if (!allowCompatReport(['attrsCombo', all.join(), buildIdentity()].join('|'))) return
  const attrs = all.slice(0, MOST_ITEMS)
  reportTelemetry({
    category: 'editor',
    type: 'UnknownNodeAttrs',
    scene: 'compat_unknown_attrs',
    severity: 'degraded',
    errmsg: attrs.join(),
    extra: {
      attrs,
      attrCount: all.length,
      truncated: all.length > MOST_ITEMS,
      affectedNodes: [...new Set(attributes.map(({ node }) => node))].slice(0, MOST_ITEMS),
      ...build(),
    },
  })
}

function build() {
  return {
    version: import.meta.env.VITE_VERSION,
    buildTime: import.meta.env.VITE_BUILD_TIME,
    entry: getEntryScriptName(),
  }
}

const buildIdentity = () => Object.values(build()).join('/')

declare global {
  interface Window {
    /** Set by hosts that load the entry script themselves. */
    __MEMO_ENTRY_URL__?: string
  }
}

/** The file name of the script that the page began with: it tells builds apart. */
export function getEntryScriptName(): string {
  const script = document.querySelector<HTMLElement>(
    'script[src*="index-legacy-"], [data-src*="index-legacy-"]',
  )
  const address =
    window.__MEMO_ENTRY_URL__ ?? script?.getAttribute('src') ?? script?.dataset.src ?? import.meta.url
  const name = address.split(/[?#]/)[0].split('/').at(-1) ?? ''
  return /^index-.*\.js$/.test(name) ? name : ''
}
