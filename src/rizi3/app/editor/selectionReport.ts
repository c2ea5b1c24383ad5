import type { Editor } from '@tiptap/core'
import { NodeSelection, type Transaction } from '@tiptap/pm/state'
import { ySyncPluginKey } from '@tiptap/y-tiptap'
import { throttle } from '../../../common/throttle.ts'
import { canInsertMultiColumn } from '../../blocks/columns/columnNodes.ts'
import { comesFromSharedDocument } from '../../editing/yjs/repairDocument.ts'
import { canInsertAIMeeting } from '../../recording/block/meetingCards.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { Platform } from '../../shell/platform.ts'
import { partWithHistory } from '../hostCommands/undoInFocus.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.selection.change': EditorSelectionPayload
  }
}

/** The selection for the toolbar of a web or desktop host. The native app gets the same in words of its own. */
export type EditorSelectionPayload = ContainerSelection | AppSelection
export type ContainerSelection = ReturnType<typeof containerSelection>
export type AppSelection = ReturnType<typeof appSelection>

/** The host hears of the selection at most so often, in ms. */
export const SELECTION_PAUSE = 250

let latest: { editor: Editor; reason: string; isOwn: boolean } | null = null
/** What the host was told last, as JSON. */
const known = new WeakMap<Editor, string>()

const reportLatest = throttle(() => {
  if (!latest) return
  const { editor, reason, isOwn } = latest
  latest = null
  // While an input method composes, the text isn't there yet.
  if (editor.isDestroyed || editor.view.composing) return
  const payload = describeSelection(editor)
  const text = JSON.stringify(payload)
  // The words of others move the selection with every letter, and rarely change what the toolbar shows.
  if (!isOwn && known.get(editor) === text) return
  known.set(editor, text)
  console.log('[editor.selection.change] payload:', payload, reason)
  hostBus.emit('editor.selection.change', payload)
}, SELECTION_PAUSE)

/** Tells the host the formatting at the selection. Of a burst of calls, the last one always counts. */
export function reportSelectionChange(
  editor: Editor,
  transaction: Transaction | undefined,
  reason: 'onSelectionUpdate' | 'onFocus',
) {
  const isOwn = latest?.isOwn || !transaction || !comesFromSharedDocument(transaction)
  latest = { editor, reason, isOwn }
  // While an undo is being applied, there is nothing to redo yet.
  if (transaction?.getMeta(ySyncPluginKey)?.isUndoRedoOperation) queueMicrotask(reportLatest)
  else reportLatest()
}

/** Drops a report that is still due. */
reportSelectionChange.cancel = () => {
  latest = null
}

function describeSelection(editor: Editor): EditorSelectionPayload {
  const selection = containerSelection(editor)
  return Platform.isEmbedded() ? selection : appSelection(editor, selection)
}

function containerSelection(editor: Editor) {
  const is = (name: string, attributes?: object) => editor.isActive(name, attributes)
  const commands = editor.can() as unknown as Record<string, ((...options: unknown[]) => boolean) | undefined>
  const can = (command: string, ...options: unknown[]) => commands[command]?.(...options) ?? false
  // A caption, a database and others have a history of their own, which may have steps.
  const isInPart = partWithHistory(editor) !== null
  const inList = is('taskList') || is('bulletList') || is('orderedList')
  return {
    noSelectionContent: editor.state.selection.empty || isAtomSelected(editor),
    indent: can('setIndent', 1),
    outdent: can('setIndent', -1),
    undo: isInPart || can('undo'),
    redo: isInPart || can('redo'),
    inTable: is('table'),
    canMergeCells: can('mergeCells'),
    canSplitCell: can('splitCell'),
    canInsertAIMeeting: canInsertAIMeeting(editor),
    bold: is('bold'),
    italic: is('italic'),
    strike: is('strike'),
    underline: is('underline'),
    taskList: is('taskList'),
    bulletList: is('bulletList'),
    orderedList: is('orderedList'),
    blockquote: is('blockquote'),
    katex: is('katex'),
    katexBlock: is('katexBlock'),
    link: editor.getAttributes('link').href as string | undefined,
    horizontalRule: is('horizontalRule'),
    alignLeft: editor.isActive({ textAlign: 'left' }),
    alignCenter: editor.isActive({ textAlign: 'center' }),
    alignRight: editor.isActive({ textAlign: 'right' }),
    h1: is('heading', { level: 1 }),
    h2: is('heading', { level: 2 }),
    h3: is('heading', { level: 3 }),
    paragraph: is('paragraph') && !inList && !is('blockquote') && !is('katex'),
    color: editor.getAttributes('textStyle').color as string | null | undefined,
    highlight: editor.getAttributes('highlight').color as string | null | undefined,
  }
}

function appSelection(editor: Editor, selection: ContainerSelection) {
  const { undo, redo, inTable, canMergeCells, canSplitCell, canInsertAIMeeting } = selection
  const { alignLeft, alignCenter, alignRight } = selection
  const words: Record<string, unknown> = {
    bold: selection.bold,
    indent: selection.indent,
    outdent: selection.outdent,
    italic: selection.italic,
    strike: selection.strike,
    underline: selection.underline,
    taskList: selection.taskList,
    bullet: selection.bulletList,
    ordered: selection.orderedList,
    katex: selection.katex,
    katexBlock: selection.katexBlock,
    link: selection.link,
    horizontalRule: selection.horizontalRule,
    justifyLeft: alignLeft || !(alignCenter || alignRight),
    justifyCenter: alignCenter,
    justifyRight: alignRight,
    h1: selection.h1,
    h2: selection.h2,
    h3: selection.h3,
    paragraph: selection.paragraph,
    blockquote: selection.blockquote,
    mergeCells: canMergeCells,
    splitCell: canSplitCell,
    canInsertAIMeeting,
  }
  return {
    undo,
    redo,
    inTable,
    canMergeCells,
    canSplitCell,
    canInsertAIMeeting,
    canInsertMultiColumn: canInsertMultiColumn(editor),
    formatStyle: isAtomSelected(editor) ? [] : Object.keys(words).filter(word => words[word]),
    colorStyle: { textColor: selection.color, textBgColor: selection.highlight },
  }
}

function isAtomSelected({ state: { selection } }: Editor): boolean {
  return selection instanceof NodeSelection && selection.node.isAtom
}
