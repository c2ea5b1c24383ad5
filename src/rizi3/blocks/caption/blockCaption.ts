import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { mergeWords, movedOffset } from '../../../common/mergeText.ts'
import { beforeLeaving } from '../../editing/focus/beforeLeaving.ts'
import { focusBehindBlock } from '../../editing/focus/focusBehindBlock.ts'
import { followEditable } from '../../editing/focus/followEditable.ts'
import { asOneUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { followVersions, type KnownVersions } from '../../editing/yjs/knownVersions.ts'
import { findBlock } from '../../editing/yjs/relativePositions.ts'
import { getEditorSharedDoc } from '../../editing/yjs/sharedDocument.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { translate } from '../../shell/i18n.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import {
  dispatchCardToolbarAction,
  findCardById,
  offerCardActions,
  onCardToolbarAction,
} from '../cards/cardElement.ts'
import captionStyles from './blockCaption.css?inline'
import { continueAfterBlock } from './continueAfterBlock.ts'

addStyles(captionStyles, 'blocks')

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.record.focus': Record<string, never>
    'editor.record.blur': Record<string, never>
  }
}

interface LeftCaption {
  text: string
  /** What the text was made of. */
  committed: string
  /** Null where the field didn't have the focus. */
  caret: number | null
}

/**
 * Captions that were being written when a colleague moved or deleted their block, by block id. Its next view goes on with
 * them, also when the block comes back with an undo.
 */
const leftCaptions = new WeakMap<Editor, Map<string, LeftCaption>>()

/** A caption is kept after so many ms without another letter. */
const COMMIT_DELAY = 5000

interface CaptionOptions {
  editor: Editor
  getPos: () => number | undefined
  /** The element that gets the text field. */
  host: HTMLElement
  /** The card's element: its action "caption" opens an empty caption. */
  card: HTMLElement
}

export interface BlockCaption {
  /** Shows the caption that the block has now. Call it whenever the block changed, and at first. */
  sync(node: Node): void
  destroy(): void
}

/**
 * The caption below a block, kept in the attribute `desc`. What is being written is merged with what others save meanwhile.
 * It is saved by block id: a view whose block was dragged or scrolled away has no position any more.
 */
export function createBlockCaption({ editor, getPos, host, card }: CaptionOptions): BlockCaption {
  const frame = Object.assign(document.createElement('div'), { className: 'block-caption-frame' })
  let id: string | undefined
  let type = ''
  let stored = ''
  let field: HTMLTextAreaElement | undefined
  let committed = ''
  /** The last caption that was written here, and all that its block has had since the first. */
  let own: string | undefined
  let versions: KnownVersions<string> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let goesOn = false
  /** Also when the page has lost the field by now, and the focus with it. */
  let isWriting = false

  function findOwnBlock() {
    const { doc } = editor.state
    if (id) return findBlock(doc, id)
    const position = getPos()
    const node = position === undefined ? null : doc.nodeAt(position)
    return node && { node, position: position! }
  }

  function commit() {
    clearTimeout(timer)
    const text = field?.value ?? committed
    if (text === committed || editor.isDestroyed || !editor.isEditable) return
    const block = findOwnBlock()
    if (!block || !('desc' in block.node.attrs)) return
    const theirs: string = block.node.attrs.desc ?? ''
    const merged = mergeWords(committed, text, theirs)
    committed = merged
    if (merged !== text) write(merged)
    own = merged === theirs ? undefined : merged
    if (own === undefined) return
    versions ??= followVersions(
      getEditorSharedDoc(editor),
      element => element.getAttribute('id') === id,
      'desc',
    )
    versions.note(theirs)
    const transaction = editor.state.tr.setNodeAttribute(block.position, 'desc', merged || null)
    asOneUndoStep(editor, () => editor.view.dispatch(transaction))
    versions.note(merged)
  }

  function write(text: string) {
    if (!field) return
    const { value, selectionStart, selectionEnd } = field
    field.value = text
    if (hasFocus())
      field.setSelectionRange(
        movedOffset(selectionStart, value, text),
        movedOffset(selectionEnd, value, text),
      )
    fitHeight()
  }

  /** The frame repeats the text unseen and so gives the field its height: measuring each caption costs a layout. */
  const fitHeight = () => {
    if (field) frame.dataset.text = `${field.value} `
  }

  function open(): HTMLTextAreaElement {
    if (field) return field
    field = document.createElement('textarea')
    field.className = 'block-caption'
    field.rows = 1
    frame.replaceChildren(field)
    host.append(frame)
    field.addEventListener('mousedown', event => event.stopPropagation())
    field.addEventListener('input', () => {
      fitHeight()
      clearTimeout(timer)
      timer = setTimeout(commit, COMMIT_DELAY)
    })
    field.addEventListener('keydown', press)
    field.addEventListener('focus', () => {
      if (field?.readOnly) return
      isWriting = true
      hostBus.emit('editor.record.focus', {})
      field?.scrollIntoView({ block: 'nearest' })
    })
    field.addEventListener('blur', () => {
      if (!goesOn) hostBus.emit('editor.record.blur', {})
      // Chromium also tells of it while the editor removes the field, in the middle of a change.
      queueMicrotask(() => {
        if (field?.isConnected) isWriting = false
        commit()
        if (field && !field.value && !hasFocus()) close()
      })
    })
    committed = ''
    refresh()
    return field
  }

  function press(event: KeyboardEvent) {
    event.stopPropagation()
    const isEnter = event.key === 'Enter' && !event.shiftKey
    if (event.key !== 'Escape' && !(isEnter && editor.isEditable)) return
    event.preventDefault()
    if (isEnter) {
      commit()
      goesOn = true
      continueAfterBlock(editor, getPos)
      goesOn = false
    }
    field?.blur()
    if (!isEnter && id) focusBehindBlock(editor, id)
  }

  /** Goes on with what was being written when the block's last view went. */
  function takeOver(): boolean {
    const left = id && editor.isEditable ? leftCaptions.get(editor)?.get(id) : undefined
    if (!left) return false
    leftCaptions.get(editor)!.delete(id!)
    const caption = open()
    committed = left.committed
    caption.value = left.text
    // The editor may be about to put the block into the page.
    queueMicrotask(() => {
      if (left.caret !== null && isFocusFree()) {
        caption.focus()
        caption.setSelectionRange(left.caret, left.caret)
      }
      commit()
      refresh()
    })
    return true
  }

  function close() {
    frame.remove()
    field = undefined
    committed = ''
  }

  /** What is being written stays until it is committed. */
  function refresh() {
    if (!field) return
    field.readOnly = !editor.isEditable
    field.placeholder = translate('memo.blockcaption.placeholder')
    field.ariaLabel = translate('memo.blockcaption.label')
    if (field.value !== committed) return
    committed = stored
    if (field.value !== stored) write(stored)
  }

  const hasFocus = () => field !== undefined && field === (field.getRootNode() as Document).activeElement

  const ends = [
    onCardToolbarAction(card, action => {
      if (action !== 'caption' || !editor.isEditable || takeOver()) return
      const caption = open()
      caption.focus()
      caption.setSelectionRange(caption.value.length, caption.value.length)
    }),
    followEditable(editor, isEditable => {
      offerCardActions(card, { caption: isEditable })
      refresh()
      // What was written before the memo couldn't be edited for a moment.
      if (isEditable && !hasFocus()) commit()
    }),
    beforeLeaving.subscribe(commit),
  ]
  offerCardActions(card, { caption: editor.isEditable })

  return {
    sync({ attrs, type: { name } }) {
      id = attrs.id
      type = name
      stored = attrs.desc ?? ''
      if (stored) open()
      takeOver()
      // Of two captions that were written at once, Yjs drops one: that one is still to be merged.
      const common = own !== undefined && stored !== committed ? versions?.common() : undefined
      if (common !== undefined && common !== own) {
        committed = common
        queueMicrotask(commit)
      }
      refresh()
      if (field && !field.value && !hasFocus()) close()
    },
    destroy() {
      for (const end of ends) end()
      clearTimeout(timer)
      const last = field
      const caret = last && isWriting ? last.selectionEnd : null
      if (hasFocus()) hostBus.emit('editor.record.blur', {})
      const before = last?.value ?? ''
      // The editor is in the middle of a change, perhaps somebody else's.
      queueMicrotask(() => {
        commit()
        const text = last?.value ?? ''
        if (!id || editor.isDestroyed || (caret === null && text === committed)) return
        const left = { text, committed, caret: caret && movedOffset(caret, before, text) }
        leftCaptions.set(editor, new Map(leftCaptions.get(editor)).set(id, left))
        // A block that somebody moved may have its new view already.
        const moved = findCardById(editor, id, type)
        if (moved) dispatchCardToolbarAction(moved.element, 'caption')
      })
    },
  }
}

/** Whether nothing in the page has the focus. */
function isFocusFree(): boolean {
  return document.activeElement === null || document.activeElement === document.body
}
