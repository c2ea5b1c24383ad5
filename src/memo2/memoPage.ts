import type Quill from 'quill/core.js'
import type { EmitterSource } from 'quill/core.js'
import type Delta from 'quill-delta'
import { cleanHtml } from '../common/cleanHtml.ts'
import type { AttributePool } from './changeset/attributePool.ts'
import { unpack } from './changeset/pack.ts'
import { MemoCommand } from './commands.ts'
import { changesetToDelta, textToDelta } from './conversion/changesetToDelta.ts'
import { deltaToChangeset } from './conversion/deltaToChangeset.ts'
import { createEditor } from './editor/createEditor.ts'
import { turnHyphensIntoDivider } from './editor/divider.ts'
import type { MemoEditor } from './editor/memoEditor.ts'
import { updatePlaceholder } from './editor/placeholder.ts'
import { sendCursorAttributes } from './formatting/cursorAttributes.ts'
import { linkNewAddresses } from './links/autoLink.ts'
import { linkifyMemoDelta } from './links/linkifyDelta.ts'
import { sendMemoCommand, sendMemoLayout } from './senders.ts'
import { cachedPadVo, getMemoSummaryText } from './sync/cacheReport.ts'
import { MemoSync } from './sync/memoSync.ts'
import type { ServerMessage } from './sync/messages.ts'
import { currentText } from './sync/padState.ts'
import { requestSaveMemo } from './sync/saveMemo.ts'

/** The page with its one editor, and the memo that is open in it. */
export class MemoPage {
  readonly editor: MemoEditor
  readonly sync: MemoSync
  title = ''
  private mayEdit = true
  private isFixed = false
  /** Came while the user was in the middle of composing a word. */
  private waiting: ServerMessage[] = []

  constructor(
    readonly container: HTMLElement,
    private readonly rawHtml: HTMLElement,
  ) {
    this.editor = createEditor(container)
    this.sync = new MemoSync({
      save: (request, memo) => {
        const detail = {
          jsonToSend: request.userChange,
          upgradeMemo: request.upgradeMemo,
          localId: memo.localId,
        }
        container.dispatchEvent(new CustomEvent('setVorraContentSave', { detail }))
        requestSaveMemo(request, memo)
      },
      cacheMemoState: () => this.cacheMemoState(),
      show: (changeset, pool) => this.showRemote(changeset, pool),
      mayWrite: () => this.editor.isEnabled(),
    })
    this.editor.on('text-change', (delta, old, source) => this.onMemoTextChange(delta, old, source))
    // The editor itself notes the end of a composition only after this event.
    this.editor.on('composition-end', () => {
      queueMicrotask(() => {
        for (const message of this.waiting.splice(0)) this.receive(message)
      })
    })
  }

  /** What is on the screen. */
  get shownRoot(): HTMLElement {
    return this.rawHtml.hidden ? this.editor.root : this.rawHtml
  }

  /** Lets the user edit, unless what is shown is no memo to edit. */
  setEditable(mayEdit: boolean): void {
    this.mayEdit = mayEdit
    const enabled = mayEdit && !this.isFixed
    if (this.editor.isEnabled() !== enabled) this.editor.enable(enabled)
  }

  /** Shows another text. A fixed one, such as a comparison of versions, stays as it is whatever the app allows. */
  show(contents: Delta, { isFixed = false } = {}): void {
    this.isFixed = isFixed
    this.editor.setContents(contents, 'silent')
    // What was there before is another memo, not something to go back to.
    this.editor.history.clear()
    this.setEditable(this.mayEdit)
    updatePlaceholder(this.editor)
  }

  /** Shows HTML as it is in place of the editor, or the editor again. */
  showRawHtml(html: string | undefined): void {
    this.rawHtml.innerHTML = html === undefined ? '' : cleanHtml(html, 'memo')
    this.rawHtml.hidden = html === undefined
    this.container.hidden = html !== undefined
  }

  /** Changes the memo in the user's name, whether or not the user may write. Undo doesn't take it back. */
  editAsUser(edit: (editor: Quill) => void): void {
    this.editor.editReadOnly(() => edit(this.editor))
    this.editor.history.clear()
  }

  /** Takes what the server says to the open memo. */
  receive(message: ServerMessage): void {
    if (this.editor.composition.isComposing) {
      this.waiting.push(message)
      return
    }
    // What was just typed comes first.
    this.editor.update()
    this.sync.receive(message)
  }

  private onMemoTextChange(delta: Delta, oldContents: Delta, source: EmitterSource) {
    if (source !== 'user') return
    const { editor, sync } = this
    // Whatever follows from an edit is an edit of its own: this one has to be taken in before.
    const isKept = sync.record(this.changesetOf(delta, oldContents))
    updatePlaceholder(editor)
    if (delta.ops.some(op => op.insert === '\n')) startPlainLine(editor)
    linkNewAddresses(editor, delta, oldContents)
    if (!isKept) return
    if (!isTodoToggle(delta)) sendMemoLayout(editor)
    const { undo, redo } = editor.history.stack
    sendMemoCommand({ cmdId: 3017, params: { code: 0, undo: undo.length > 0, redo: redo.length > 0 } })
    turnHyphensIntoDivider(editor, delta)
  }

  /** The edit as a changeset of the memo as it is known. */
  private changesetOf(edit: Delta, oldContents: Delta): string {
    const { state } = this.sync
    const pool = state.globalApool
    const convert = (change: Delta, old: Delta) => {
      const length = old.length()
      return deltaToChangeset(length, length + change.changeLength(), change, old, pool).changeset
    }
    if (oldContents.length() === unpack(state.composedChangeset).newLength) return convert(edit, oldContents)
    // The screen showed something else, as with a memo that lacks its last newline. What the user sees now counts.
    const known = linkifyMemoDelta(textToDelta(currentText(state), pool))
    return convert(known.diff(this.editor.editor.delta), known)
  }

  private showRemote(changeset: string, pool: AttributePool) {
    // A comparison shows the text of two versions. The change would hit the wrong words.
    if (this.isFixed) return
    this.editor.updateContents(linkifyMemoDelta(changesetToDelta(changeset, pool)), 'api')
    updatePlaceholder(this.editor)
  }

  /** Hands the app all that it needs to open the memo again. */
  cacheMemoState(): void {
    const padVo = cachedPadVo(this.sync)
    console.log('暴露缓存:', padVo)
    const summary = getMemoSummaryText(this.editor.editor.delta)
    sendMemoCommand({ cmdId: MemoCommand.EDITOR_CONTENT_SUMMARY, params: { padVo, summary } })
  }
}

/** A new line takes no colours over. */
function startPlainLine(editor: Quill) {
  const range = editor.getSelection()
  if (!range) return
  const { color, background } = editor.getFormat(range)
  const isEmpty = editor.getLine(range.index)[0]?.length() === 1
  if (isEmpty && color) editor.format('color', false, 'user')
  if (isEmpty && background) editor.format('background', false, 'user')
  sendCursorAttributes(editor)
}

function isTodoToggle(delta: Delta): boolean {
  const change = delta.ops[1]
  return !change?.insert && ['checked', 'unchecked'].includes(String(change?.attributes?.list))
}
