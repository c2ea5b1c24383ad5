import { isRecord } from '../../../common/isRecord.ts'
import { linkTarget } from '../../editing/links/openLink.ts'
import type { MindMapData } from './mapData.ts'

/** What the widget shows as text. All else may end up in a style. */
const TEXTS = new Set([
  'topic',
  'label',
  'text',
  'note',
  'id',
  'from',
  'to',
  'parent',
  'name',
  'metadata',
  'meta',
])
const PICTURE = /^\s*(?:https?:|data:image\/)/i
const LOADS = /\\|(?:url|image|image-set|src|element)\s*\(/i

/**
 * A map without what would run, load or lead elsewhere than a web page: the widget trusts what it is given. Pictures of
 * topics stay.
 */
export function cleanMap(data: unknown): MindMapData {
  return (clean(data, '') as MindMapData | undefined) ?? {}
}

function clean(value: unknown, key: string): unknown {
  if (TEXTS.has(key)) return value
  if (typeof value === 'string') return key !== 'tags' && LOADS.test(value) ? undefined : value
  if (Array.isArray(value)) return value.map(each => clean(each, key)).filter(each => each !== undefined)
  if (!isRecord(value)) return value
  const entries = Object.entries(value).flatMap(([name, each]) => {
    const kept = SPECIAL.has(name) ? SPECIAL.get(name)!(each) : clean(each, name)
    return kept === undefined ? [] : [[name, kept] as const]
  })
  return Object.fromEntries(entries)
}

const SPECIAL = new Map<string, (value: unknown) => unknown>([
  ['dangerouslySetInnerHTML', () => undefined],
  ['hyperLink', link => (linkTarget(link) ? link : undefined)],
  ['image', image => (isRecord(image) && PICTURE.test(String(image.url)) ? image : undefined)],
])
