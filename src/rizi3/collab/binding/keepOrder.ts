import { Fragment, Node } from '@tiptap/pm/model'
import { type ProsemirrorBinding, updateYFragment } from '@tiptap/y-tiptap'
import { simpleDiffString } from 'lib0/diff'
import * as Y from 'yjs'
import { longestRising } from '../../../common/unmatchedRuns.ts'
import { caretsOfOthers } from './caretsOfOthers.ts'
import { writeBetween } from './childrenBetween.ts'
import { writeAsEveryone } from './writeAsEveryone.ts'
import { writeAtCaret } from './writeAtCaret.ts'

/**
 * Writes blocks into the Y.Doc by their ids. Those that are gone or changed places are deleted, and the latter written anew.
 * Left to itself, y-tiptap writes two neighbours over each other, and what a colleague types at this moment ends up in the
 * wrong one.
 */
export function keepOrder(binding: ProsemirrorBinding, shared: Y.XmlFragment, node: Node) {
  if (node.inlineContent) {
    shareFirstText(binding, shared, node)
    return writeAtCaret(binding, shared, node)
  }
  keepHalfInUse(binding, shared, node)
  const children = shared.toArray() as Y.XmlElement[]
  const places = placesOf(binding, children, node)
  const kept = new Set(
    longestRising([...places.entries()].filter(([, place]) => place >= 0)).map(([at]) => at),
  )
  /** What stands between the blocks that stay. */
  let end = children.length
  let endPlace = node.childCount
  const write = (from: number, place: number) => {
    if (from === end && place === endPlace) return
    const shown = node.copy(Fragment.from(node.children.slice(place, endPlace)))
    writeBetween(binding, shared, from, end, shown)
  }
  for (const [at, child] of [...children.entries()].reverse()) {
    if (kept.has(at)) {
      write(at + 1, places[at] + 1)
      end = at
      endPlace = places[at]
      const shown = node.child(endPlace)
      if (binding.mapping.get(child) === shown) continue
      if (child.nodeName !== shown.type.name) {
        // Each in its own place: colleagues may add columns between cells that become titles.
        writeBetween(binding, shared, at, at + 1, node.copy(Fragment.from(shown)))
        continue
      }
      keepOrder(binding, child, shown)
      // Once its parent holds the same as shown, y-tiptap would leave the nodes that it knew inside.
      updateYFragment(binding.doc, child, shown, binding)
    } else if (child.getAttribute('id')) {
      binding.mapping.delete(child)
      shared.delete(at, 1)
      end--
    }
  }
  if (kept.size) write(0, 0)
}

/**
 * Two people who begin to write in an empty line get one Y.XmlText. Of two, each would write the other's letters into their
 * own, and they would stand there twice.
 */
function shareFirstText({ doc: yDoc }: ProsemirrorBinding, line: Y.XmlFragment, node: Node) {
  if (line.length || !node.firstChild?.isText) return
  // Each such text adds a client id to the Y.Doc: that is too much for every line.
  if (caretsOfOthers(yDoc).some(({ type }) => type === line))
    writeAsEveryone(line, () => line.insert(0, [new Y.XmlText()]))
}

/** Where each child is shown, or -1. Of two with one id, of which one is gone, that of the smaller client id stays: `removeTwins`. */
function placesOf({ mapping }: ProsemirrorBinding, children: readonly Y.XmlElement[], node: Node): number[] {
  const withIds = new Map(
    [...node.children.entries()].flatMap(([at, child]) => (child.attrs.id ? [[child, at]] : [])),
  )
  const places = children.map(child => withIds.get(mapping.get(child) as Node) ?? -1)
  const known = new Set(places)
  const byId = new Map(
    [...withIds].filter(([, at]) => !known.has(at)).map(([{ attrs }, at]) => [attrs.id, at]),
  )
  const changed = [...children.entries()].filter(([at]) => places[at] < 0)
  for (const [at, child] of changed.sort(([, a], [, b]) => a._item!.id.client - b._item!.id.client)) {
    const id = child.getAttribute('id')
    places[at] = byId.get(id) ?? -1
    byId.delete(id)
  }
  return places
}

/**
 * Where a line was split, its Y.XmlText stays with the last part if others write there: what stands above that is written anew,
 * with lines that were pasted between the two.
 */
function keepHalfInUse(binding: ProsemirrorBinding, shared: Y.XmlFragment, node: Node) {
  const children = shared.toArray() as Y.XmlElement[]
  const added = node.childCount - children.length
  const at = children.findIndex((child, index) => binding.mapping.get(child) !== node.maybeChild(index))
  if (added <= 0 || at < 0) return
  const line = children[at]
  const before = binding.mapping.get(line)
  const [first, last] = [node.child(at), node.child(at + added)]
  if (!(before instanceof Node) || last.type !== before.type || first.type !== before.type) return
  const text = onlyTextIn(line)
  const { index: length } = simpleDiffString(before.textContent, first.textContent)
  if (!text || !last.textContent.endsWith(before.textContent.slice(length))) return
  const carets = caretsOfOthers(binding.doc).filter(({ type }) => type === text)
  if (!carets.length || carets.some(({ index }) => length && index <= length)) return
  writeBetween(binding, shared, at, at, node.copy(Fragment.from(node.children.slice(at, at + added))))
  updateYFragment(binding.doc, line, last, binding)
}

/** The Y.XmlText of an element that holds nothing else. */
function onlyTextIn(element: Y.XmlElement): Y.XmlText | null {
  const child = element.length === 1 ? element.get(0) : null
  return child instanceof Y.XmlElement ? onlyTextIn(child) : child
}
