import Delta from 'quill-delta'
import { textToDelta } from './conversion/changesetToDelta.ts'
import { memo1HtmlConverterDelta } from './conversion/oldMemo.ts'
import { buildVersionDiffDelta, type VersionsToCompare } from './conversion/versionDiff.ts'
import { linkifyMemoDelta } from './links/linkifyDelta.ts'
import type { MemoPage } from './memoPage.ts'
import { sendMemoContentHeight } from './senders.ts'
import { store } from './storage.ts'
import { areOtherMemos, type PadVo } from './sync/messages.ts'
import { loadPadContent, restoreMemoFromCache } from './sync/openPad.ts'
import { currentText, newPad, type PadState } from './sync/padState.ts'

/** A memo that the native app hands over to be shown. */
export interface MemoFormData {
  version?: number | string
  /** The HTML of a memo in the older form. */
  body?: string
  /** What is to be done with a memo in the older form: "bodyHtml", "preview", "clearContent", or else edit it. */
  NoteCType?: string
  padVo?: PadVo
  id?: string
  localId?: string
  manualSave?: boolean
  title?: string
  /** HTML to add at the end. */
  appendHtmlStr?: string
}

const HEIGHT_DELAY = 300

/** Shows a memo: a pad, or one in the older HTML form. */
export function setMemoFormData(page: MemoPage, data: MemoFormData): void {
  const { NoteCType = 'preview', padVo, body = '', localId = '', manualSave = false } = data
  // The last words written into the memo that is left belong to it.
  page.editor.update()
  page.title = data.title ?? ''
  page.showRawHtml(undefined)
  if (NoteCType === 'clearContent') {
    page.sync.open(newPad())
    page.show(new Delta())
    return
  }
  if (Number(data.version) === 2 || Number(padVo?.version) === 2) {
    try {
      openPad(page, data)
    } catch (error) {
      console.error('The memo cannot be read', error)
      showNothing(page)
    }
  } else {
    const isPreview = NoteCType === 'preview'
    const upgradeMemo = !isPreview && NoteCType !== 'bodyHtml'
    const { id = '' } = data
    page.sync.open({ ...newPad(), id }, { id, localId, manualSave, upgradeMemo })
    page.show(isPreview ? memo1HtmlConverterDelta(body) : new Delta(), { isFixed: !upgradeMemo })
    // The memo becomes a pad: its HTML is the first change.
    if (upgradeMemo) page.editAsUser(editor => editor.setContents(memo1HtmlConverterDelta(body), 'user'))
    if (NoteCType === 'bodyHtml') page.showRawHtml(body)
  }
  setTimeout(() => sendMemoContentHeight(page.editor), HEIGHT_DELAY)
}

function openPad(page: MemoPage, { padVo = {}, id = '', localId, manualSave, appendHtmlStr }: MemoFormData) {
  if (padVo.fromCache && areOtherMemos(padVo, { id, localId })) {
    // Saving it here would put one memo's text into the other.
    console.error('The cached memo is another one', padVo.id || padVo.localId)
    showNothing(page)
    return
  }
  page.sync.open(stateOf(padVo, id), { id, localId, manualSave })
  const { state } = page.sync
  if (isComparison(padVo)) {
    const [older, comparison] = buildVersionDiffDelta(padVo)
    page.show(older.compose(comparison), { isFixed: true })
    return
  }
  page.show(linkifyMemoDelta(textToDelta(currentText(state), state.globalApool)))
  page.sync.sendLeftovers()
  if (state.submittedCs) {
    store('jsonToSend', JSON.stringify({ userChange: page.sync.lastSent, upgradeMemo: false }))
  }
  if (appendHtmlStr) {
    page.editAsUser(editor =>
      editor.updateContents(memo1HtmlConverterDelta(appendHtmlStr, editor.getLength()), 'user'),
    )
  }
}

/** Leaves the memo before for an empty one that can't be edited. */
function showNothing(page: MemoPage) {
  page.sync.open(newPad())
  page.show(new Delta(), { isFixed: true })
}

function stateOf(padVo: PadVo, id: string): PadState {
  if (!padVo.fromCache) return loadPadContent(padVo, id)
  try {
    return restoreMemoFromCache(padVo, id)
  } catch (error) {
    console.error('The cached changes do not fit the memo', error)
    return loadPadContent(padVo, id)
  }
}

function isComparison(padVo: PadVo): padVo is PadVo & VersionsToCompare {
  return Boolean(padVo.oldAtext && padVo.atext)
}
