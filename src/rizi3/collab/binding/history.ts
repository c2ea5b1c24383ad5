import { ySyncPluginKey } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { bringAlong, leaveWhatMovedOn, rememberMoves, type Step } from './moves/movesInHistory.ts'
import type { List } from './moves/sharedUnits.ts'

const histories = new WeakMap<Y.Doc, Y.UndoManager>()

/** The undo history of a shared document. There is one for each, and it outlives every editor. */
export function historyOf(document: Y.Doc): Y.UndoManager {
  const history = histories.get(document) ?? new DocumentHistory(document)
  histories.set(document, history)
  return history
}

class DocumentHistory extends Y.UndoManager {
  constructor(document: Y.Doc) {
    let latest: Y.Transaction
    super(document.getXmlFragment('default'), {
      trackedOrigins: new Set([ySyncPluginKey]),
      // What others have written into a block stays, and the block with it.
      deleteFilter: ({ content }) =>
        !(content instanceof Y.ContentType && holdsSomething(content.type as unknown as List)),
      captureTransaction(transaction) {
        latest = transaction
        return transaction.meta.get('addToHistory') !== false
      },
    })
    const remember = ({ stackItem }: { stackItem: Step }) => rememberMoves(stackItem, latest)
    this.on('stack-item-added', remember)
    this.on('stack-item-updated', remember)
  }

  override undo() {
    return this.replay(this.undoStack, 'undoing', () => super.undo())
  }

  override redo() {
    return this.replay(this.redoStack, 'redoing', () => super.redo())
  }

  private replay(steps: Step[], mode: 'undoing' | 'redoing', replay: () => Step | null) {
    // The library passes over steps of which nothing is left, and only this tells which one it comes to.
    steps.pop = () => {
      const [next] = steps.splice(-1)
      leaveWhatMovedOn(next, this.doc)
      return next
    }
    try {
      return this.doc.transact(change => {
        const step = replay()
        if (step) bringAlong(step, change)
        // The library takes this for over by now, but everybody is only told of the change when all of it is done.
        this[mode] = true
        this.currStackItem = step
        return step
      }, this)
    } finally {
      Reflect.deleteProperty(steps, 'pop')
      this[mode] = false
      this.currStackItem = null
    }
  }
}

/** Whether there are letters, pictures or the like in it. What the person put there is deleted before. */
function holdsSomething(list: List): boolean {
  for (let item = list._start; item; item = item.right) {
    if (item.deleted) continue
    if (item.content instanceof Y.ContentString) return true
    if (!(item.content instanceof Y.ContentType)) continue
    const { type } = item.content
    const isEmpty = type instanceof Y.XmlText || (type as Y.XmlElement).nodeName === 'paragraph'
    if (type._start ? holdsSomething(type as unknown as List) : !isEmpty) return true
  }
  return false
}
