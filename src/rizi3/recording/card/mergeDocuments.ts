import type { JSONContent } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { isSameList } from '../../../common/isSameList.ts'
import { type Run, unmatchedRuns } from '../../../common/unmatchedRuns.ts'

/**
 * Merges two versions of a document that both come from `base` (three-way merge): line by line, and word by word in lines
 * that both have changed. Where little of such a line is left, or both replaced the same word, both versions of it stay.
 */
export function mergeDocuments(base: Node, mine: Node, theirs: Node): Node {
  if (mine.eq(base) || mine.eq(theirs)) return theirs
  if (theirs.eq(base)) return mine
  const lines = merge([linesOf(base), linesOf(mine), linesOf(theirs)], mergeLines)!
  return theirs.type.schema.nodeFromJSON(documentOf(lines.flatMap(partsOf)))
}

/** Of the same place in the base, in the own and in the other document. */
type Versions = [before: readonly string[], mine: readonly string[], theirs: readonly string[]]

/** `mergeBoth` gets what both have changed. Null ends the merge. */
function merge(
  [before, ...versions]: Versions,
  mergeBoth: (...versions: Versions) => readonly string[] | null,
): readonly string[] | null {
  const changes = versions.map(version => unmatchedRuns(before, version, TEXTS))
  /** How much later than in `before` the next unchanged text stands. */
  const shifts = [0, 0]
  const merged: string[] = []
  let end = 0
  for (;;) {
    const [first] = changes.flatMap(([next]) => next ?? []).sort((a, b) => a.fromA - b.fromA || a.toA - b.toA)
    if (!first) return [...merged, ...before.slice(end)]
    merged.push(...before.slice(end, first.fromA))
    end = first.toA
    const starts = shifts.map(shift => first.fromA + shift)
    // Changes that only touch each other are two.
    const belongs = (next?: Run) =>
      next !== undefined && (next.fromA < end || (next.fromA === first.fromA && next.toA === end))
    for (let at = changes.findIndex(([next]) => belongs(next)); at >= 0; ) {
      const { toA, toB } = changes[at].shift()!
      end = Math.max(end, toA)
      shifts[at] = toB - toA
      at = changes.findIndex(([next]) => belongs(next))
    }
    const old = before.slice(first.fromA, end)
    const [mine, theirs] = versions.map((version, at) => version.slice(starts[at], end + shifts[at]))
    const part =
      isSameList(old, mine) || isSameList(mine, theirs)
        ? theirs
        : isSameList(old, theirs)
          ? mine
          : mergeBoth(old, mine, theirs)
    if (!part) return null
    merged.push(...part)
  }
}

const TEXTS = { isSame: (one: string, other: string) => one === other, keyOf: (text: string) => text }

function mergeLines(...versions: Versions): readonly string[] {
  const [before, mine, theirs] = versions
  const [old, ...parts] = versions.map(lines => lines.flatMap(partsOf)) as unknown as Versions
  const words = old.filter(isWord)
  const isKept = parts.every(part => {
    const left = new Set(part)
    return words.filter(word => left.has(word)).length * 2 > words.length
  })
  const merged = isKept && merge([old, ...parts], mergeWords)
  return (
    merged || [
      ...theirs.filter(line => !before.includes(line) || mine.includes(line)),
      ...mine.filter(line => !before.includes(line) && !theirs.includes(line)),
    ]
  )
}

function mergeWords(...[before, mine, theirs]: Versions): readonly string[] | null {
  // What one deletes while the other rewrites it stays.
  if (!mine.length || !theirs.length) return mine.length ? mine : theirs
  if (before.length) return null
  // Both may have written to the end of the line, and begun another below.
  const [theirEnd, ownEnd] = [theirs, mine].map(words => [...words, '['].findIndex(isLineStart))
  return [
    ...theirs.slice(0, theirEnd),
    ...mine.slice(0, ownEnd),
    ...theirs.slice(theirEnd),
    ...mine.slice(ownEnd),
  ]
}

/** A list, item or quote around a line, or the block of the line itself. */
interface Shell extends JSONContent {
  /** The item has begun in a line before. */
  continues?: true
}

const isItem = ({ type = '' }: JSONContent) => type.endsWith('Item')

/**
 * The text blocks and dividers of a document, each as one text. Its parts stand between line breaks: the JSON of the shells,
 * outermost first, and that of each word.
 */
function linesOf(parent: Node, around: readonly Shell[] = []): string[] {
  return parent.children.flatMap((node, at) => {
    const { content: _, ...shell } = node.toJSON() as JSONContent
    const item = around.at(-1)
    const outside: readonly Shell[] =
      at && item && isItem(item) ? [...around.slice(0, -1), { type: item.type, continues: true }] : around
    const shells = [...outside, shell]
    if (!node.isTextblock && !node.isLeaf) return linesOf(node, shells)
    return [shells, ...node.children.flatMap(wordsIn)].map(part => JSON.stringify(part)).join('\n')
  })
}

function wordsIn(node: Node): JSONContent[] {
  const json = node.toJSON() as JSONContent
  return node.isText ? node.text!.match(/\w+|\W/gu)!.map(text => ({ ...json, text })) : [json]
}

const partsOf = (line: string) => line.split('\n')
const isLineStart = (part: string) => part.startsWith('[')
const isWord = (part: string) => !isLineStart(part) && !part.endsWith('" "}')

type Parent = JSONContent & { content: JSONContent[] }

/** Lists and quotes go on from line to line. What belonged to an item that is gone moves out of it. */
function documentOf(parts: readonly string[]): JSONContent {
  const document: Parent = { type: 'doc', content: [] }
  /** The last line's block, and the nodes around it. */
  let open = [document]
  for (const part of parts) {
    if (!isLineStart(part)) {
      addInline(open.at(-1)!, JSON.parse(part) as JSONContent)
      continue
    }
    const shells = JSON.parse(part) as Shell[]
    const goesOn = (shell: Shell, at: number) =>
      at < shells.length - 1 && shell.type === open[at + 1]?.type && (!isItem(shell) || shell.continues)
    const depth = shells.findIndex((shell, at) => !goesOn(shell, at))
    open = open.slice(0, depth + 1)
    const added = shells.slice(depth)
    for (const shell of added.slice(added.findLastIndex(({ continues }) => continues) + 1)) {
      const node: Parent = { ...shell, content: [] }
      open.at(-1)!.content.push(node)
      open.push(node)
    }
  }
  if (!document.content.length) document.content.push({ type: 'paragraph' })
  return document
}

function addInline({ content }: Parent, node: JSONContent) {
  const last = content.at(-1)
  const isSameText = last?.text && node.text && JSON.stringify(last.marks) === JSON.stringify(node.marks)
  if (isSameText) last.text += node.text!
  else content.push(node)
}
