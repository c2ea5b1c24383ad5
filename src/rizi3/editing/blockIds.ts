import { type Editor, Extension, type Range } from '@tiptap/core'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { type EditorState, Plugin, type Transaction } from '@tiptap/pm/state'
import { isWaitingForContent, type LocalChange, repairDocument } from './yjs/repairDocument.ts'

interface BlockIdOptions {
  /** The node types that carry an id. */
  types: readonly string[]
  attributeName: string
  /** Whether this editor writes ids into the document, or only shows those that are there. */
  updateDocument: boolean
}

let keepsPastedIds = false

/** Runs a paste that replaces the whole document: its blocks keep their ids. */
export function keepingBlockIds(paste: () => void) {
  keepsPastedIds = true
  try {
    paste()
  } finally {
    keepsPastedIds = false
  }
}

/**
 * Gives every block an id of its own. It stays with the block when it is edited or moved, however it is dragged;
 * what is pasted or dropped as a copy gets new ones.
 */
export const BlockIds = Extension.create<BlockIdOptions>({
  name: 'uniqueID',
  // Ahead of everything that looks for blocks by id in the same change.
  priority: 900,

  addOptions: () => ({ types: [], attributeName: 'id', updateDocument: true }),

  addGlobalAttributes() {
    const { types, attributeName } = this.options
    const attribute = `data-${attributeName}`
    return [
      {
        types: [...types],
        attributes: {
          [attributeName]: {
            default: null,
            keepOnSplit: false,
            parseHTML: element => element.getAttribute(attribute),
            renderHTML: ({ [attributeName]: id }) => (id ? { [attribute]: id } : {}),
          },
        },
      },
    ]
  },

  addProseMirrorPlugins() {
    const { attributeName, updateDocument } = this.options
    const types = new Set(this.options.types)
    const withoutIds = new Plugin({
      props: {
        // Also called for a drop. Blocks of this document keep their ids there; a copy among them is found as a double.
        transformPasted: (slice, view) =>
          view.dragging || keepsPastedIds
            ? slice
            : new Slice(dropIds(slice.content), slice.openStart, slice.openEnd),
      },
    })

    function dropIds(content: Fragment): Fragment {
      const nodes: Node[] = []
      content.forEach(node => {
        const inner = node.isText ? node : node.copy(dropIds(node.content))
        const carriesId = types.has(node.type.name)
        nodes.push(
          carriesId
            ? node.type.create({ ...node.attrs, [attributeName]: null }, inner.content, node.marks)
            : inner,
        )
      })
      return Fragment.from(nodes)
    }

    if (!updateDocument) return [withoutIds]
    const carriers = { types, attributeName }
    let hasWaited = false
    const repair = (state: EditorState, change?: LocalChange) => {
      const repaired = repairIds(state, carriers, change)
      if (change) return repaired
      hasWaited = !hasWaited && repaired.docChanged
      if (!hasWaited) return repaired
      // What two people have moved at once stands twice until `removeTwins` answers.
      const missing = repairIds(state, carriers, undefined, false)
      return missing.docChanged ? missing : 'later'
    }
    return [withoutIds, repairDocument('uniqueID', repair, { looksAtText: true })]
  },
})

/** Gives ids to the blocks that lack one, at once and not to be undone. Answers how many there were. */
export function ensureBlockIds(editor: Editor | null | undefined): number {
  if (!editor || editor.isDestroyed || !editor.isEditable || isWaitingForContent(editor.state)) return 0
  const options = editor.extensionManager.extensions.find(({ name }) => name === BlockIds.name)?.options
  if (!options) return 0
  const { types, attributeName } = options as BlockIdOptions
  const carriers = { types: new Set(types), attributeName }
  const everywhere = [{ from: 0, to: editor.state.doc.content.size }]
  const missing = blocksIn(editor.state.doc, everywhere, [], carriers).filter(block => !block.id).length
  try {
    if (missing) editor.view.dispatch(repairIds(editor.state, carriers).setMeta('addToHistory', false))
    return missing
  } catch (error) {
    // Writing begins all the same.
    console.warn('[ensureBlockIds]', error)
    return 0
  }
}

/** A new id for a block: 72 random bits, short because the shared document keeps one for each block. */
export function createBlockId(): string {
  const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_'
  return Array.from(crypto.getRandomValues(new Uint8Array(12)), byte => letters[byte & 63]).join('')
}

interface Carriers {
  types: ReadonlySet<string>
  attributeName: string
}

interface Block {
  node: Node
  position: number
  id: string | null
  /** Its beginning was written by the change at hand: of two blocks with one id, the other one was there before. */
  isNew: boolean
}

/**
 * Gives an id to blocks without one, and a new one to all but one of those that share one. Doubles that a change didn't write
 * are left to `removeTwins`: two people have moved the same block.
 */
function repairIds(
  state: EditorState,
  carriers: Carriers,
  change?: LocalChange,
  splitsDoubles = !change,
): Transaction {
  const places = change?.ranges.map(range => range.newRange) ?? []
  const everywhere = [{ from: 0, to: state.doc.content.size }]
  let blocks = blocksIn(state.doc, change ? places : everywhere, places, carriers)
  if (change && bringsOtherIds(blocks, change, carriers)) {
    blocks = blocksIn(state.doc, everywhere, places, carriers)
  }
  if (change) keepIdsOfConverted(blocks, change, carriers)
  const transaction = state.tr
  for (const [block, id] of assignIds(blocks, splitsDoubles)) {
    if (id !== block.node.attrs[carriers.attributeName])
      transaction.setNodeAttribute(block.position, carriers.attributeName, id)
  }
  return transaction
}

/** The blocks in and around the places, in document order. */
function blocksIn(doc: Node, places: Range[], written: Range[], { types, attributeName }: Carriers): Block[] {
  const blocks = new Map<number, Block>()
  for (const { from, to } of places) {
    doc.nodesBetween(from, to, (node, position) => {
      if (!types.has(node.type.name)) return !node.isTextblock
      const isNew = written.some(range => range.from <= position && position < range.to)
      blocks.set(position, { node, position, id: node.attrs[attributeName] || null, isNew })
      return !node.isTextblock
    })
  }
  return [...blocks.values()].sort((one, other) => one.position - other.position)
}

/** Whether a change put a block in place whose id was not there before, as a copy does. Only then can it have a double elsewhere. */
function bringsOtherIds(blocks: Block[], { before, ranges }: LocalChange, carriers: Carriers): boolean {
  if (!blocks.some(block => block.isNew && block.id)) return false
  const places = ranges.map(range => range.oldRange)
  const known = new Set(blocksIn(before, places, [], carriers).map(block => block.id))
  return blocks.some(block => block.isNew && !known.has(block.id))
}

/**
 * Lines that were made headings or code keep their ids, which those commands leave out: by them, the caret of a colleague who
 * writes there finds its new place. A sign such as "# " stood before the text.
 */
function keepIdsOfConverted(blocks: Block[], { before, ranges }: LocalChange, carriers: Carriers) {
  const converted = blocks.filter(({ id, node }) => !id && node.isTextblock && !isBlank(node))
  if (!converted.length) return
  const present = new Set(blocks.map(({ id }) => id))
  const places = ranges.map(range => range.oldRange)
  const gone = blocksIn(before, places, [], carriers).filter(({ id }) => id && !present.has(id))
  for (const block of converted) {
    const at = gone.findIndex(
      ({ node }) => node.isTextblock && node.textContent.endsWith(block.node.textContent),
    )
    if (at >= 0) block.id = gone.splice(at, 1)[0].id
  }
}

function assignIds(blocks: Block[], splitsDoubles: boolean): Map<Block, string> {
  const owners = new Map<string, Block>()
  for (const block of blocks) {
    const owner = block.id && owners.get(block.id)
    if (block.id && (!owner || (owner.isNew && !block.isNew))) owners.set(block.id, block)
  }
  const ids = new Map<Block, string>()
  const endingAt = new Map(blocks.map(block => [block.position + block.node.nodeSize, block]))
  const startingAt = new Map(blocks.map(block => [block.position, block]))
  /** For the first line of a list item, that of the item above. */
  const findAbove = (position: number): Block | undefined => {
    const around = startingAt.has(position - 1) ? findAbove(position - 1) : undefined
    return endingAt.get(position) ?? (around && startingAt.get(around.position + 1))
  }
  for (const block of blocks) {
    if (block.id && (owners.get(block.id) === block || !(block.isNew || splitsDoubles))) {
      ids.set(block, block.id)
      continue
    }
    // Enter at the start of a block leaves an empty one above: the id goes on with the text.
    const above = findAbove(block.position)
    if (
      above &&
      block.isNew &&
      above.node.type === block.node.type &&
      isBlank(above.node) &&
      !isBlank(block.node)
    ) {
      ids.set(block, ids.get(above)!)
      ids.set(above, createBlockId())
    } else ids.set(block, createBlockId())
  }
  return ids
}

function isBlank(node: Node): boolean {
  return node.isTextblock ? node.content.size === 0 : node.childCount === 1 && isBlank(node.child(0))
}
