import { type TextKey, translate } from '../../shell/i18n.ts'
import { part } from '../../ui/part.ts'
import type { Subpage, SubpageIndexSnapshot } from './subpageIndexStore.ts'

const BULLETS = ['disc', 'circle', 'square']
const UNTITLED: Readonly<Record<number, TextKey>> = {
  6: 'memo.subpage.index.meeting',
  7: 'memo.subpage.index.table',
}
const TROUBLE: Partial<Record<SubpageIndexSnapshot['status'], TextKey>> = {
  denied: 'memo.subpage.index.denied',
  deleted: 'memo.subpage.index.deleted',
  error: 'memo.subpage.index.failed',
  idle: 'memo.subpage.index.empty',
  ready: 'memo.subpage.index.empty',
  loading: 'common.loading.label',
}

/** What stands in an index of subpages, in the editor as in copies and exports. */
export function subpageIndexParts(
  maxDepth: number | null,
  memoId: string,
  { items, isTruncated, status }: SubpageIndexSnapshot,
): HTMLElement[] {
  const rows = flatten(items, maxDepth)
  const header = part('div', 'subpage-index-header', [translate('memo.subpage.index.label')])
  const empty = memoId ? (TROUBLE[status] ?? 'memo.subpage.index.empty') : 'memo.subpage.index.waiting'
  const list = rows.length
    ? part('ul', 'subpage-index-list', rows.map(drawRow))
    : part('div', 'subpage-index-empty', [translate(empty)])
  const notice = part('div', 'subpage-index-notice', [translate('memo.subpage.index.truncated')])
  return [header, list, ...(isTruncated ? [notice] : [])]
}

/** The same as static HTML. */
export function renderSubpageIndexList(
  attributes: Readonly<Record<string, unknown>>,
  maxDepth: number | null,
  memoId: string,
  snapshot: SubpageIndexSnapshot,
): HTMLElement {
  const given = Object.entries(attributes).map(([name, value]) => [name, String(value)])
  return part('div', 'subpage-index', subpageIndexParts(maxDepth, memoId, snapshot), {
    ...Object.fromEntries(given),
    'data-type': 'subpageIndex',
    ...(memoId && { 'data-subpage-memo-id': memoId }),
  })
}

interface Row extends Subpage {
  /** 1 for the top level. */
  depth: number
}

function flatten(items: readonly Subpage[], maxDepth: number | null, depth = 1): Row[] {
  if (maxDepth !== null && depth > maxDepth) return []
  return items.flatMap(item => [{ ...item, depth }, ...flatten(item.children ?? [], maxDepth, depth + 1)])
}

function drawRow({ id, title, fromType, depth }: Row): HTMLElement {
  const name = title?.trim() || translate(UNTITLED[fromType ?? 0] ?? 'memo.subpage.index.untitled')
  const bullet = `subpage-index-bullet is-${BULLETS[(depth - 1) % BULLETS.length]}`
  const link = part('a', 'subpage-index-link', [part('span', 'subpage-index-title', [name])], {
    href: `memo://${encodeURIComponent(id)}`,
  })
  return part('li', 'subpage-index-row', [part('span', bullet), link], {
    style: `padding-inline-start: ${(depth - 1) * 20}px`,
  })
}
