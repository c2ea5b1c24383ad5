import type { Editor } from '@tiptap/core'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { Plugin, PluginKey, TextSelection } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import {
  checkGridTablesSaved,
  copiedFrom,
  registerGridBlockClipboard,
} from '../../../blocks/actions/gridBlocks.ts'
import { holdsBlock } from '../../../editing/content/holdsBlock.ts'
import { serializeSlice } from '../../../editing/content/serializeSlice.ts'
import { getHostProps } from '../../../shell/config/hostConfiguration.ts'
import { isQuickMode } from '../../../shell/config/modes.ts'
import { translate } from '../../../shell/i18n.ts'
import { showHostToast, ToastType } from '../../../shell/services/hostToast.ts'
// Straight from its file: the engine's index would bring all of it into the first load of every memo.
import { tableIdentityStatus } from '../../core/identity/tableIdentity.ts'
import type { GridBlockController } from './blockController.ts'
import { keepRange, type Range } from './keepRange.ts'
import { copyTable, runGridClipboardAction, sendUnsentEdits, type TableCopy } from './tableServer.ts'

/** A copy that the server is making: where it will go, as long as nobody changes that place. */
type PendingPaste = () => Range | null

const key = new PluginKey<PendingPaste | null>('gridBlockClipboard')

/** Copies, cuts and pastes databases: the server makes a new table for each pasted one. */
export function blockClipboard(editor: Editor, isEnabled: boolean, controller: GridBlockController): Plugin {
  function inspectClipboard(content: Fragment, showsToast = false) {
    const check = checkGridTablesSaved(content, {
      online: navigator.onLine !== false,
      identityStatus: tableIdentityStatus,
    })
    if (!check.ok && showsToast) showHostToast(translate(check.messageKey), ToastType.ERROR)
    return check
  }

  function cutSelection(event: ClipboardEvent): boolean {
    const { view, state } = editor
    const { selection } = state
    if (event.defaultPrevented || selection.empty) return event.defaultPrevented
    const slice = selection.content()
    if (!inspectClipboard(slice.content, true).ok) {
      event.preventDefault()
      return true
    }
    if (!isEnabled || !holdsBlock(slice.content, 'gridTable')) return false
    event.preventDefault()
    if (!event.clipboardData || !editor.isEditable) return true
    const { html, text } = serializeSlice(view, slice)
    event.clipboardData.setData('text/html', html)
    event.clipboardData.setData('text/plain', text)
    const rangeNow = keepRange(editor, selection)
    void controller.cut(
      slice,
      () => rangeNow() !== null,
      () => {
        const { from, to } = rangeNow()!
        controller.dispatch(editor.state.tr.delete(from, to).setMeta('uiEvent', 'cut'))
      },
    )
    return true
  }

  function pasteSlice(slice: Slice): boolean {
    const source = tablesIn(slice.content)
    if (!source.length) return false
    if (key.getState(editor.state) || !isEnabled || !editor.isEditable) return true
    const sourceId = source[0].attrs.tableId
    const documentId = getHostProps()?.documentId
    const refusal =
      source.length > 1
        ? 'memo.database.copy.multiple'
        : !isFilled(sourceId)
          ? 'memo.database.copy.source.missing'
          : isQuickMode()
            ? 'memo.database.copy.quickcreate'
            : !documentId && 'memo.database.copy.target.unsaved'
    if (refusal) showHostToast(translate(refusal), ToastType.ERROR)
    else void pasteCopy(slice, source[0], documentId!)
    return true
  }

  async function pasteCopy(slice: Slice, source: Node, memoId: string): Promise<void> {
    const { from, to } = editor.state.selection
    // The selection may be what is being cut: only the place before that stays.
    const rangeNow = keepRange(editor, { from, to: controller.isBusy() ? from : to })
    const setPending = (pending: PendingPaste | null) => {
      if (!editor.isDestroyed) editor.view.dispatch(editor.state.tr.setMeta(key, pending))
    }
    setPending(rangeNow)
    const end = await controller.beginLater()
    try {
      await sendUnsentEdits([source.attrs.tableId])
      const copy = readCopy(await copyTable(source.attrs.tableId, memoId), source)
      if (!copy) throw new Error('The server names no copy')
      copiedFrom.set(copy.tableId, source.attrs.tableId)
      const action = { action: 'PASTE', tableIds: [copy.tableId] } as const
      const range = editor.isDestroyed ? null : rangeNow()
      if (!range) {
        // Nobody would ever see it.
        await runGridClipboardAction('undo', action)
        throw new Error('The copy of the database has no place')
      }
      const insertion = insertAt(range, withCopy(slice, copy)).setMeta(key, null)
      controller.applyStep(action, () => controller.dispatch(insertion))
    } catch (error) {
      console.warn('[grid] paste', error)
      setPending(null)
      if (!editor.isDestroyed) showHostToast(translate('memo.database.copy.failed'), ToastType.ERROR)
    } finally {
      end()
    }
  }

  /** Inserts at the place of the paste. A caret that has moved on since stays where it is. */
  function insertAt({ from, to }: Range, slice: Slice) {
    const { tr, doc, selection } = editor.state
    const isThere = selection.from === from && selection.to === to
    tr.setSelection(TextSelection.between(doc.resolve(from), doc.resolve(to))).replaceSelection(slice)
    if (!isThere) tr.setSelection(selection.map(tr.doc, tr.mapping)).setMeta('keepsCaret', true)
    return tr.setMeta('paste', true).setMeta('skipLinkExitOnInput', true)
  }

  return new Plugin<PendingPaste | null>({
    key,
    state: {
      init: () => null,
      apply: (transaction, pending) => {
        const next = transaction.getMeta(key)
        return next === undefined ? pending : next
      },
    },
    view() {
      registerGridBlockClipboard(editor, { inspectClipboard, cut: controller.cut })
      return {}
    },
    props: {
      handlePaste: (_view, _event, slice) => pasteSlice(slice),
      handleDOMEvents: {
        copy(_view, event) {
          const { selection } = editor.state
          if (event.defaultPrevented || selection.empty) return false
          if (inspectClipboard(selection.content().content, true).ok) return false
          event.preventDefault()
          return true
        },
        cut: (_view, event) => cutSelection(event),
      },
      decorations(state) {
        const range = key.getState(state)?.()
        return range ? DecorationSet.create(state.doc, [Decoration.widget(range.from, loadingChip)]) : null
      },
    },
  })
}

function loadingChip(): HTMLElement {
  const chip = document.createElement('span')
  chip.dataset.gridCopyLoading = 'true'
  chip.setAttribute('role', 'status')
  chip.contentEditable = 'false'
  chip.style.pointerEvents = 'none'
  chip.textContent = translate('common.loading.label')
  return chip
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

function tablesIn(content: Fragment): Node[] {
  const found: Node[] = []
  content.descendants(node => {
    if (node.type.name === 'gridTable') found.push(node)
    return node.type.name !== 'gridTable'
  })
  return found
}

/** The server's answer, when it names a new table and not the old one again. */
function readCopy(answer: unknown, { attrs }: Node): TableCopy | null {
  const { tableId, localId, title } = (answer ?? {}) as Partial<TableCopy>
  const isNew =
    isFilled(tableId) && tableId !== attrs.tableId && isFilled(localId) && localId !== attrs.localId
  return isNew && typeof title === 'string' ? { tableId, localId, title } : null
}

function withCopy(slice: Slice, { tableId, localId, title }: TableCopy): Slice {
  const copied = (content: Fragment): Fragment => {
    const nodes: Node[] = []
    content.forEach(node => {
      nodes.push(
        node.type.name === 'gridTable'
          ? node.type.create({ tableId, localId, tableName: title })
          : node.copy(copied(node.content)),
      )
    })
    return Fragment.from(nodes)
  }
  return new Slice(copied(slice.content), slice.openStart, slice.openEnd)
}
