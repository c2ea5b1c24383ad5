import '../app/features.ts'
import type { Editor } from '@tiptap/core'
import { prosemirrorToYXmlFragment } from '@tiptap/y-tiptap'
import * as Y from 'yjs'
import { createPageEditor } from '../app/editor/createPageEditor.ts'
import { receiveUpdate } from '../collab/binding/receiveUpdate.ts'
import { sharedDocumentBinding } from '../collab/binding/sharedDocumentBinding.ts'
import { undoManagerOf } from '../collab/binding/undoManager.ts'
import documentStyles from '../editing/document.css?inline'
import { relativePositionAt } from '../editing/yjs/relativePositions.ts'
import { awarenessOf } from '../editing/yjs/sharedDocument.ts'
import { type DocumentKitOptions, EditorExtensionKit } from '../kits/documentKit.ts'
import { addStyles } from '../ui/styleRoot.ts'

// Without them, browsers write other blanks than those that are typed.
addStyles(documentStyles, 'document')

/** For tests: a memo editor in the page, with the whole document kit. */
export function openMemo(content = '', options?: DocumentKitOptions): Editor {
  return createPageEditor({ element: place(), extensions: EditorExtensionKit(options), content })
}

/**
 * For tests: several people's editors over their own copies of one memo. Changes wait until `synchronise`. What somebody does in a
 * row is one undo step, however slow the machine is, except where the editor or `stopCapturing` ends it.
 */
export function openSharedMemo(people: number, content?: string) {
  const copies = Array.from({ length: people }, () => new Y.Doc())
  const server = new Y.Doc({ gc: false })
  // Whose word comes first where two write in the same place follows from these.
  for (const [at, copy] of copies.entries()) copy.clientID = ((at + 1) % people) + 1
  if (content) {
    const seed = openMemo(content)
    prosemirrorToYXmlFragment(seed.state.doc, copies[0].getXmlFragment('default'))
    seed.destroy()
  }
  synchronise()
  for (const yDoc of copies) {
    const present = awarenessOf(yDoc).getStates()
    for (const { clientID } of copies) present.set(clientID, {})
  }
  const editors = copies.map(yDoc => {
    undoManagerOf(yDoc).captureTimeout = Infinity
    const extensions = [...EditorExtensionKit({ undoRedo: false }), sharedDocumentBinding(yDoc)]
    return createPageEditor({ element: place(), extensions })
  })

  function synchronise() {
    // In the second round, those who came first hear of the others.
    for (const copy of [...copies, ...copies]) exchange(copy)
  }

  /** One copy hears what the server knows, and tells it what is new. */
  function exchange(copy: Y.Doc) {
    hear(copy, true)
    tell(copy)
  }

  /** What two copies tell the server crosses on the way: the second hears of the first right after its own change left. */
  function cross(first: Y.Doc, second: Y.Doc) {
    const left = Y.encodeStateAsUpdate(second)
    tell(first)
    hear(second)
    Y.applyUpdate(server, left)
  }

  function hear(copy: Y.Doc, isBeforeAnswer = false) {
    const update = Y.encodeStateAsUpdate(server, Y.encodeStateVector(copy))
    receiveUpdate(copy, update, () => Y.applyUpdate(copy, update, 'other'), isBeforeAnswer)
  }

  function tell(copy: Y.Doc) {
    Y.applyUpdate(server, Y.encodeStateAsUpdate(copy, Y.encodeStateVector(server)))
  }

  /** Everybody hears where the others' carets are. */
  function showCarets() {
    for (const [at, { state }] of editors.entries()) {
      const head = Y.relativePositionToJSON(relativePositionAt(state, state.selection.head)!)
      for (const copy of copies)
        awarenessOf(copy)
          .getStates()
          .set(copies[at].clientID, { cursor: { anchor: head, head } })
    }
  }
  return { editors, copies, synchronise, exchange, cross, hear, showCarets }
}

function place(): HTMLElement {
  return document.body.appendChild(document.createElement('div'))
}
