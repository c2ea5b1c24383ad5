import type { Node } from '@tiptap/pm/model'
import { type ProsemirrorBinding, updateYFragment } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { cutsLetter } from '../../../common/cutsLetter.ts'
import { joinTexts } from './moves/joinTexts.ts'
import { sharedElement } from './refitSharedContent.ts'

/**
 * Writes an editor node into the shared element that stands for it. Blocks are told apart by their ids and letters by where
 * the caret is, so that only what really changed is touched: what others write in the meantime into the rest stays whole.
 */
export function writeNodeToSharedElement(shared: Y.XmlFragment, node: Node, binding: ProsemirrorBinding) {
  if (binding.mapping.get(shared) === node) return
  if (shared instanceof Y.XmlElement && (node.inlineContent || node.isLeaf)) {
    joinTexts(shared)
    if ((binding.mapping.get(shared) as Node | undefined)?.content !== node.content)
      writeLine(shared, node, binding)
    // It finds the text as it should be, and sees to marks, attributes and what stands between the letters.
    return updateYFragment(binding.doc, shared, node, binding)
  }
  binding.mapping.set(shared, node)
  if (shared instanceof Y.XmlElement) writeAttributes(shared, node)
  writeBlocks(shared, node.content.content, binding)
}

function writeAttributes(shared: Y.XmlElement, node: Node) {
  for (const [name, value] of Object.entries(node.attrs)) {
    if (value === null) shared.removeAttribute(name)
    else if (name !== 'ychange' && shared.getAttribute(name) !== value) shared.setAttribute(name, value)
  }
}

function writeBlocks(shared: Y.XmlFragment, blocks: readonly Node[], binding: ProsemirrorBinding) {
  const old = shared.toArray() as Y.XmlElement[]
  const isSame = (element: Y.XmlElement, block: Node) => binding.mapping.get(element) === block
  const { start, before, changed } = withoutSameEnds(old, blocks, isSame)
  const kept = keepInOrder(before, changed, binding)
  const stays = new Set(kept.values())
  for (let index = before.length - 1; index >= 0; index--) {
    if (!stays.has(before[index])) shared.delete(start + index, 1)
  }
  changed.forEach((block, index) => {
    writeNodeToSharedElement(kept.get(block) ?? insertElement(shared, start + index, block), block, binding)
  })
}

/** What stood there and what stands there now, between the first difference and the last. */
function withoutSameEnds<Old, New>(
  old: readonly Old[],
  now: readonly New[],
  isSame: (old: Old, now: New) => boolean,
) {
  const shorter = Math.min(old.length, now.length)
  let start = 0
  while (start < shorter && isSame(old[start], now[start])) start++
  let end = 0
  while (end < shorter - start && isSame(old.at(-1 - end)!, now.at(-1 - end)!)) end++
  return { start, before: old.slice(start, old.length - end), changed: now.slice(start, now.length - end) }
}

function insertElement(shared: Y.XmlFragment, index: number, block: Node): Y.XmlElement {
  const element = new Y.XmlElement(block.type.name)
  // Two people who both begin to write in an empty line write into one text.
  if (block.isTextblock) element.insert(0, [new Y.XmlText()])
  shared.insert(index, [element])
  return element
}

/** Finds for each block the element that stands for it already, as far as these have the same order. */
function keepInOrder(old: readonly Y.XmlElement[], blocks: readonly Node[], binding: ProsemirrorBinding) {
  const places = new Map(old.map((element, place) => [element, place]))
  const found = new Map<Node, { block: Node; element: Y.XmlElement; place: number }>()
  const shown = (element: Y.XmlElement) => binding.mapping.get(element) as Node | undefined

  function take(block: Node, element: Y.XmlElement) {
    found.set(block, { block, element, place: places.get(element)! })
    places.delete(element)
  }

  function pairBy(signOfElement: (element: Y.XmlElement) => unknown, signOfBlock: (block: Node) => unknown) {
    const bySign = new Map<unknown, Y.XmlElement[]>()
    for (const element of places.keys()) {
      const sign = signOfElement(element)
      const same = bySign.get(sign)
      if (same) same.push(element)
      else bySign.set(sign, [element])
    }
    for (const block of blocks) {
      const same = found.has(block) ? [] : (bySign.get(signOfBlock(block)) ?? [])
      const at = same.findIndex(element => element.nodeName === block.type.name)
      if (at >= 0) take(block, same.splice(at, 1)[0])
    }
  }

  pairBy(shown, block => block)
  pairBy(
    element => idOf(element.getAttributes()),
    block => idOf(block.attrs),
  )
  const rest = [
    // One of two blocks with the same id got another one.
    (element: Y.XmlElement, block: Node) => shown(element)?.content.eq(block.content),
    // The first edit of a memo gives ids to blocks that had none.
    (element: Y.XmlElement) => idOf(element.getAttributes()) === null,
  ]
  for (const isSame of rest) {
    for (const block of blocks) {
      if (found.has(block)) continue
      for (const element of places.keys()) {
        if (element.nodeName !== block.type.name || !isSame(element, block)) continue
        take(block, element)
        break
      }
    }
  }
  const rising = longestRising(blocks.flatMap(block => found.get(block) ?? []))
  return new Map(rising.map(({ block, element }) => [block, element]))
}

function idOf(attributes: Record<string, unknown>): unknown {
  return attributes.id ?? attributes.cardId ?? null
}

/** The longest selection whose places rise. */
function longestRising<Found extends { place: number }>(all: readonly Found[]): Found[] {
  const lastOfLength: number[] = []
  const previous: number[] = []
  all.forEach(({ place }, index) => {
    const isLast = !lastOfLength.length || all[lastOfLength.at(-1)!].place < place
    const longer = isLast ? -1 : lastOfLength.findIndex(last => all[last].place >= place)
    const length = longer < 0 ? lastOfLength.length : longer
    previous[index] = lastOfLength[length - 1] ?? -1
    lastOfLength[length] = index
  })
  const rising: Found[] = []
  for (let index = lastOfLength.at(-1) ?? -1; index >= 0; index = previous[index]) rising.unshift(all[index])
  return rising
}

/** Writes only the letters that differ. */
function writeText(shared: Y.XmlText, text: string, caret: number) {
  const old = lettersOf(shared)
  if (old === text) return
  const shorter = Math.min(old.length, text.length)
  let before = 0
  while (before < shorter && old[before] === text[before]) before++
  let after = 0
  while (after < shorter && old.at(-1 - after) === text.at(-1 - after)) after++
  if (before + after > shorter) {
    // The letters alone leave it open which of them are new or gone: in "aaa", any. The caret stands next to them.
    const written = text.length - shorter
    const start = [caret - written, caret].find(place => place >= shorter - after && place <= before)
    before = start ?? before
    after = shorter - before
  }
  // Many emoji share a half.
  if (cutsLetter(old, before)) before--
  if (cutsLetter(old, old.length - after)) after--
  shared.delete(before, old.length - before - after)
  shared.insert(before, text.slice(before, text.length - after))
}

/**
 * Writes the letters that differ, and puts mentions and the like beside texts that stay as they are. The published binding
 * would write those anew, and what others type there in the meantime would have to be brought along.
 */
function writeLine(shared: Y.XmlElement, line: Node, binding: ProsemirrorBinding) {
  const old = shared.toArray() as (Y.XmlText | Y.XmlElement)[]
  const parts = partsOf(line)
  const isSame = (child: Y.XmlText | Y.XmlElement, part: LinePart) =>
    child instanceof Y.XmlText ? lettersOf(child) === part.text : binding.mapping.get(child) === part.node
  // The only text of a line stays when the line is emptied.
  if (!parts.length && old.length === 1) return
  const { start, before, changed } = withoutSameEnds(old, parts, isSame)
  const isAlike = (child: Y.XmlText | Y.XmlElement, { text, node }: LinePart) =>
    child instanceof Y.XmlText ? text !== undefined : child.nodeName === node.type.name
  const isSameShape =
    before.length === changed.length && changed.every((part, at) => isAlike(before[at], part))
  const caret = caretIn(line, binding)
  changed.forEach((part, index) => {
    const at = start + index
    const { text, from, node } = part
    // A mention is never made of another one: whoever moves that meanwhile would have the wrong one.
    const isIt = (child: Y.XmlText | Y.XmlElement) =>
      isSameShape || text ? isAlike(child, part) : isSame(child, part)
    const found = (text ? before.slice(0, 1) : before).findIndex(isIt)
    if (found < 0) shared.insert(at, [text ? new Y.XmlText() : sharedElement(node)])
    else shared.delete(at, before.splice(0, found + 1).length - 1)
    if (text) writeText(shared.get(at) as Y.XmlText, text, caret - from)
  })
  shared.delete(start + changed.length, before.length)
}

/** A text with all its marks, or what stands between two of them. */
interface LinePart {
  from: number
  text?: string
  node: Node
}

function partsOf(line: Node): LinePart[] {
  const parts: LinePart[] = []
  line.forEach((node, from) => {
    const before = parts.at(-1)
    if (node.isText && before?.text !== undefined) before.text += node.text
    else parts.push({ from, text: node.text, node })
  })
  return parts
}

function lettersOf(text: Y.XmlText): string {
  return text
    .toDelta()
    .map((run: { insert: string }) => run.insert)
    .join('')
}

function caretIn(block: Node, binding: ProsemirrorBinding): number {
  const { $head } = binding.prosemirrorView!.state.selection
  return $head.parent === block ? $head.parentOffset : block.content.size
}
