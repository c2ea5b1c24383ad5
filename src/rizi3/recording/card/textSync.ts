import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'
import type * as Y from 'yjs'
import { getOrAdd } from '../../../common/getOrAdd.ts'
import { followVersions, type KnownVersions } from '../../editing/yjs/knownVersions.ts'
import { getEditorSharedDoc } from '../../editing/yjs/sharedDocument.ts'
import { mergeDocuments } from './mergeDocuments.ts'
import { replaceDifferences } from './replaceDifferences.ts'

/** How long the writer must pause before the text goes into the memo, in ms. */
const PAUSE = 1000
/** How often a version of others looks whether the user still composes a word, in ms. */
const CHECK = 50

/** A version that the memo has had. */
interface SharedText {
  text: Node
  /** The index of the first state after it. */
  next: number
}

/** What this page knows of a text. */
export interface TextHistory {
  /** How the text has stood in the editor, and whether this page answers for what changed there. */
  states: { text: Node; isOwn(): boolean }[]
  versions: SharedText[]
  /** The same versions by their Yjs items, in a memo that others write in, too. */
  known?: KnownVersions<SharedText>
}

export const createTextHistory = (known?: KnownVersions<SharedText>): TextHistory => ({
  states: [],
  versions: [],
  known,
})

const histories = new WeakMap<Editor, Map<string, TextHistory>>()

/** The history of a text that a card holds. It outlives the card: somebody may cut that, and paste it elsewhere. */
export function textHistoryOf(editor: Editor, cardId: string, attribute: string): TextHistory {
  const ofEditor = getOrAdd(histories, editor, () => new Map<string, TextHistory>())
  return getOrAdd(ofEditor, `${attribute} ${cardId}`, () =>
    createTextHistory(followCardText(getEditorSharedDoc(editor), cardId, attribute)),
  )
}

export const followCardText = (yDoc: Y.Doc | undefined, cardId: string, attribute: string) =>
  followVersions<SharedText>(yDoc, card => card.getAttribute('cardId') === cardId, attribute)

/** The attribute that holds the text. */
interface Home {
  read(): Node
  /** Answers false while the memo lacks the card. */
  write(text: Node): boolean
}

/**
 * Keeps an editor in step with the attribute that holds its text. That is written as a whole after each pause, and of versions
 * that were written at once, Yjs keeps one. Each page then adds again what was written on it, and what people wrote who have
 * left. If all pages did so for everybody, words would stand twice with which their writer has gone on since.
 */
export class TextSync {
  /** Runs while the memo lacks something that was written here. */
  private timer: ReturnType<typeof setTimeout> | undefined
  /** Runs while a version of others waits for the end of a composition. */
  private waiting: ReturnType<typeof setTimeout> | undefined

  constructor(
    private readonly view: Pick<EditorView, 'state' | 'dispatch' | 'composing'>,
    private readonly history: TextHistory,
    private readonly home: Home,
  ) {}

  /** Call it when the user has changed the text. */
  deliverSoon = (delay = PAUSE) => {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => (this.view.composing ? this.deliverSoon() : this.deliver()), delay)
  }

  deliver = () => {
    if (this.timer === undefined) return
    if (this.waiting !== undefined) this.merge()
    this.cancelDelivery()
    const { known, versions } = this.history
    // The block may have been written anew, as when somebody moves it.
    known?.note(versions.at(-1)!)
    const { doc } = this.view.state
    const version = this.addVersion(doc, doc, () => true)
    if (this.home.write(doc)) known?.note(version)
    else versions.pop()
  }

  /** Call it when the memo may have another version. Like the memo's own text, it breaks off no composition. */
  receive = () => {
    clearTimeout(this.waiting)
    if (this.view.composing) this.waiting = setTimeout(this.receive, CHECK)
    else this.merge()
  }

  private merge() {
    clearTimeout(this.waiting)
    this.waiting = undefined
    const theirs = this.home.read()
    const { known, versions, states } = this.history
    const latest = versions.at(-1)
    if (latest?.text.eq(theirs)) return known?.note(latest)
    const { doc, tr } = this.view.state
    states.push({ text: doc, isOwn: () => true })
    const common = known?.common() ?? this.closestTo(theirs)
    const merged = common ? this.addOwnChanges(common, theirs) : theirs
    replaceDifferences(tr, merged)
    if (tr.docChanged) this.view.dispatch(tr.setMeta('preventUpdate', true).setMeta('addToHistory', false))
    const isComplete = merged.eq(theirs)
    const shown = this.view.state.doc
    const hasWriter = known?.followWriter() ?? (() => true)
    // The shown document shares its unchanged nodes with the versions before.
    known?.note(this.addVersion(isComplete ? shown : theirs, shown, () => !hasWriter()))
    if (isComplete) this.cancelDelivery()
    // Others no longer see what they have seen before.
    else if (common !== latest) this.deliverSoon(0)
    else if (this.timer === undefined) this.deliverSoon()
  }

  private addVersion(text: Node, shown: Node, isOwn: () => boolean): SharedText {
    const { states, versions } = this.history
    const version = { text, next: states.push({ text: shown, isOwn }) }
    versions.push(version)
    return version
  }

  private addOwnChanges(common: SharedText, theirs: Node): Node {
    let merged = theirs
    let before = common.text
    for (const { text, isOwn } of this.history.states.slice(common.next)) {
      if (isOwn()) merged = mergeDocuments(before, text, merged)
      before = text
    }
    return merged
  }

  /**
   * The version of which most is in this one, where people may have written on. When a card is moved, its copy begins with
   * some earlier version, and no Yjs item tells which.
   */
  private closestTo({ children }: Node): SharedText | undefined {
    const lines = children.map(({ textContent }) => textContent)
    let closest: SharedText | undefined
    let most = Number.NEGATIVE_INFINITY
    for (const version of this.history.versions) {
      let score = 0
      for (const { textContent: text, nodeSize } of version.text.children)
        score += lines.some(line => line.startsWith(text)) ? nodeSize : -nodeSize
      if (score >= most) closest = version
      most = Math.max(most, score)
    }
    return closest
  }

  private cancelDelivery() {
    clearTimeout(this.timer)
    this.timer = undefined
  }
}
