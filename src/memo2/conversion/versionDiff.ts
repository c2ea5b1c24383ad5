import Delta, { type Op } from 'quill-delta'
import { AttributePool, type PoolData } from '../changeset/attributePool.ts'
import type { AttributedText } from '../changeset/compose.ts'
import { linkifyMemoDelta } from '../links/linkifyDelta.ts'
import { textToDelta } from './changesetToDelta.ts'

export interface VersionsToCompare {
  atext: AttributedText
  apool: PoolData
  oldAtext: AttributedText
  oldApool: PoolData
}

const REMOVED = { strike: true, color: '#8793AB' }
const ADDED = { background: '#CCE2FF' }

const struck = (text: string) =>
  `<span style="color: ${REMOVED.color}; text-decoration: line-through">${text}</span>`

/** What stands for a media piece that the newer version no longer has. */
const VERSION_DELETED_PLACEHOLDERS: Readonly<Record<string, string>> = {
  customImage: struck('[photo]'),
  customVideo: struck('[video]'),
  customFile: struck('[file]'),
  customAudio: struck('[audio]'),
}

/**
 * Compares two versions of a memo: gives the older one, and the change that makes it show both, what was removed struck
 * through and what was added on a coloured ground.
 */
export function buildVersionDiffDelta(versions: VersionsToCompare): [old: Delta, comparison: Delta] {
  const newer = documentOf(versions.atext, versions.apool)
  const kept = new Set(newer.map(groupOf))
  const older = new Delta(
    documentOf(versions.oldAtext, versions.oldApool).map(op => {
      const group = groupOf(op)
      if (!group || kept.has(group)) return op
      const [name] = Object.keys(op.insert as object)
      const innerHTML = VERSION_DELETED_PLACEHOLDERS[name] ?? struck('[…]')
      return { ...op, insert: { 'version-del-blot': { innerHTML } } }
    }),
  )
  return [older, new Delta(differenceOf(older, newer).map(showChange))]
}

/** `Delta.diff` compares all embeds as one character, and takes kept pictures for others. Here each has its own. */
function differenceOf(older: Delta, newer: Delta): Delta {
  const text = JSON.stringify([older, newer])
  const characters = new Map<string, string>()
  const embeds = new Map<string, Op['insert']>()
  let next = 0xe000
  const toText = (op: Op): Op => {
    if (typeof op.insert === 'string') return op
    const embed = JSON.stringify(op.insert)
    while (!characters.has(embed)) {
      const character = String.fromCharCode(next++)
      if (text.includes(character)) continue
      characters.set(embed, character)
      embeds.set(character, op.insert)
    }
    return { ...op, insert: characters.get(embed) }
  }
  const difference = new Delta()
  for (const op of new Delta(older.map(toText)).diff(new Delta(newer.map(toText))).ops) {
    if (typeof op.insert !== 'string') difference.push(op)
    else for (const each of op.insert) difference.push({ ...op, insert: embeds.get(each) ?? each })
  }
  return difference
}

function documentOf(text: AttributedText, pool: PoolData): Delta {
  return linkifyMemoDelta(textToDelta(text, new AttributePool(pool)))
}

/** The id that a media piece keeps across versions. */
function groupOf({ insert }: Op): unknown {
  if (!insert || typeof insert === 'string') return undefined
  return (Object.values(insert)[0] as { taskgroupid?: unknown } | null)?.taskgroupid
}

function showChange(op: Op): Op {
  if (op.delete) return { retain: op.delete, attributes: REMOVED }
  return op.insert ? { ...op, attributes: { ...op.attributes, ...ADDED } } : op
}
