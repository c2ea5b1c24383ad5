import { isEqualJson } from '../../../common/isEqualJson.ts'
import { isRecord } from '../../../common/isRecord.ts'
import { isSameList } from '../../../common/isSameList.ts'
import { mergeWords } from '../../../common/mergeText.ts'
import { childrenOf, type MindMapData, type Topic } from './mapData.ts'

type Fields = Record<string, unknown>

/** A topic, known by its key, and where it stands. */
interface Place {
  fields: Fields
  parent: string | null
  children: string[]
}

const ROOT = ''

/** Where two people wrote in the same of these, what both wrote stays. */
const TEXTS = new Set(['topic', 'label', 'note'])

/**
 * What two people made of one map. A topic that one has deleted stays, with those above it, where the other has changed it or
 * put something below it. Where both set the same thing, `mine` counts.
 */
export function mergeMaps(before: MindMapData, mine: MindMapData, theirs: MindMapData): MindMapData {
  const merge = (treeOf: (map: MindMapData) => Topic) =>
    mergeTrees(treeOf(before), treeOf(mine), treeOf(theirs))
  return {
    ...mergeFields({ ...before }, { ...mine }, { ...theirs }),
    nodeData: merge(({ nodeData }) => nodeData ?? {}),
    // These have ids as well.
    arrows: childrenOf(merge(({ arrows }) => ({ children: arrows }))),
    summaries: childrenOf(merge(({ summaries }) => ({ children: summaries }))),
  }
}

function mergeTrees(before: Topic, mine: Topic, theirs: Topic): Topic {
  const [old, own, other] = [before, mine, theirs].map(placesOf)
  const parents = new Map([...own, ...other].map(([key, { parent }]) => [key, parent]))
  const isBelow = (key: string | null, above: string): boolean =>
    key !== null && (key === above || isBelow(parents.get(key)!, above))
  for (const [key, { parent }] of own) {
    const isMoved = old.has(key) && old.get(key)!.parent !== parent
    // Two topics may have been moved into each other.
    if (isMoved && !isBelow(parent, key)) parents.set(key, parent)
  }

  const isKept = (key: string) => {
    const [was, one, two] = [old, own, other].map(places => places.get(key))
    const left = one ?? two!
    return (one && two) || was?.parent !== left.parent || !isEqualJson(was.fields, left.fields)
  }
  const build = (key: string): Topic | null => {
    const [was, one, two] = [old, own, other].map(places => places.get(key))
    const children = mergeOrder(was?.children ?? [], one?.children ?? [], two?.children ?? [])
      .filter(child => parents.get(child) === key)
      .flatMap(child => build(child) ?? [])
    if (!children.length && !isKept(key)) return null
    const first = was?.fields ?? {}
    const fields = mergeFields(first, one?.fields ?? first, two?.fields ?? first)
    return children.length ? { ...fields, children } : fields
  }
  return build(ROOT)!
}

function placesOf(root: Topic): Map<string, Place> {
  const places = new Map<string, Place>()
  const add = (
    { children: _children, ...fields }: Topic,
    key: string,
    parent: string | null,
    below: Topic[],
  ) => {
    const place: Place = { fields, parent, children: [] }
    places.set(key, place)
    for (const [index, child] of below.entries()) {
      // Hosts may write maps without ids, or with the same one twice.
      const childKey = child.id && !places.has(child.id) ? child.id : `${key}/${index}`
      place.children.push(childKey)
      add(child, childKey, key, childrenOf(child))
    }
  }
  add(root, ROOT, null, childrenOf(root))
  return places
}

function mergeFields(before: Fields, mine: Fields, theirs: Fields): Fields {
  const names = new Set([...Object.keys(theirs), ...Object.keys(mine)])
  const merged = [...names].map(name => [name, mergeValue(name, before[name], mine[name], theirs[name])])
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined))
}

function mergeValue(name: string, before: unknown, mine: unknown, theirs: unknown): unknown {
  if (isEqualJson(mine, before)) return theirs
  if (isEqualJson(theirs, before)) return mine
  if (isRecord(mine) && isRecord(theirs)) return mergeFields(isRecord(before) ? before : {}, mine, theirs)
  const isText = TEXTS.has(name) && typeof mine === 'string' && typeof theirs === 'string'
  return isText ? mergeWords(String(before ?? ''), mine, theirs) : mine
}

/** Whoever changed the order counts. What only the other has stands behind what it follows there. */
function mergeOrder(before: string[], mine: string[], theirs: string[]): string[] {
  const isReordered = !isSameList(
    before.filter(key => mine.includes(key)),
    mine.filter(key => before.includes(key)),
  )
  const [merged, other] = isReordered ? [[...mine], theirs] : [[...theirs], mine]
  let end = 0
  for (const key of other) {
    const found = merged.indexOf(key)
    if (found < 0) merged.splice(end++, 0, key)
    else end = found + 1
  }
  return merged
}
