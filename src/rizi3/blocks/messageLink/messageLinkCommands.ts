import type { Editor } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { isRecord } from '../../../common/isRecord.ts'
import { withoutNulls } from '../../../common/withoutNulls.ts'
import { getRangeQuoteText } from '../../collab/anchors/anchorText.ts'
import { createCommentAnchor } from '../../collab/anchors/commentAnchor.ts'
import { startComment } from '../../collab/anchors/commentServices.ts'
import { startUndoStep } from '../../editing/yjs/asOneUndoStep.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { usesNativeCardMenu } from '../../shell/config/modes.ts'
import { deleteBlockAt } from '../actions/blockRange.ts'
import { buildClipboardHtml } from '../actions/buildClipboardHtml.ts'
import { copyOrCutBlock } from '../actions/copyOrCutBlock.ts'
import { getCardContextCapabilities } from '../cards/cardCapabilities.ts'
import { findBlockPosById } from '../cards/cardElement.ts'
import { deselectCard } from '../cards/deselectCard.ts'
import type { CardCommand } from '../cards/parseCardCommand.ts'

const TYPE = 'messageLinkBlot'
const LONGEST_CLIPBOARD = 2_000_000

let latestCommand = 0

/** A later command makes an earlier copy or cut stale. */
function nextCommandGuard(): () => boolean {
  const command = ++latestCommand
  return () => command === latestCommand
}

export async function runMessageLinkCardCommand(
  editor: Editor,
  { cardId, command, clipboard }: CardCommand,
  requestId?: string,
): Promise<void> {
  const isAllowed = () =>
    usesNativeCardMenu() && (getCardContextCapabilities(editor) as Record<string, boolean>)[command] === true
  const position = findBlockPosById(editor, cardId, TYPE)
  const deselect = () => deselectCard(editor, cardId, TYPE)
  if (!isAllowed()) return deselect()
  if (position === null) return

  if (command === 'copy' || command === 'cut') {
    const isLatest = nextCommandGuard()
    await copyForHost(editor, position, command === 'cut', () => isLatest() && isAllowed(), requestId)
    if (!editor.isDestroyed && isLatest()) deselect()
    return
  }
  if (command === 'delete') {
    editor.commands.focus()
    deleteBlockAt(editor, position)
  } else if (command === 'comment') {
    commentOnMessageLinkCard(editor, position)
  } else {
    const content = validateCardClipboard(clipboard)
    if (content) pasteIntoMessageLinkCard(editor, position, content)
  }
  deselect()
}

/** A reader may copy such a card, too. */
async function copyForHost(
  editor: Editor,
  position: number,
  cut: boolean,
  isAllowed: () => boolean,
  id?: string,
) {
  const copyCardHTML = hostBus.copyCardHTML
  if (!id || !copyCardHTML) return
  const slice = editor.state.doc.slice(position, position + 1)
  const write = () => copyCardHTML(id, buildClipboardHtml(editor, slice))
  try {
    if (cut) await copyOrCutBlock(editor, position, { cut, isAllowed, write, refocus: false })
    else if (isAllowed()) await write()
  } catch (error) {
    console.warn('[messageLink] copy', error)
  }
}

/** Begins a comment on a whole card. Answers whether it could. */
export function commentOnMessageLinkCard(editor: Editor, position: number): boolean {
  const node = editor.state.doc.nodeAt(position)
  if (!getCardContextCapabilities(editor).comment || node?.type.name !== TYPE) return false
  const end = position + node.nodeSize
  const anchor = createCommentAnchor(editor, position, end)
  if (anchor) startComment(editor, anchor, getRangeQuoteText(editor.state.doc, position, end))
  return anchor !== null
}

interface CardClipboard {
  html: string
  text: string
}

/** What the host sent to be pasted, unless it is nothing, or too much. */
export function validateCardClipboard(value: unknown): CardClipboard | null {
  if (!isRecord(value)) return null
  const { html = '', text = '' } = withoutNulls(value)
  if (typeof html !== 'string' || typeof text !== 'string') return null
  if (html.length + text.length > LONGEST_CLIPBOARD || (!html.trim() && !text)) return null
  return { html, text }
}

/** Pastes behind a card, as if the user had done it there. Answers whether anything came. */
export function pasteIntoMessageLinkCard(
  editor: Editor,
  position: number,
  { html, text }: CardClipboard,
): boolean {
  const { state, view, schema } = editor
  const card = state.doc.nodeAt(position)
  if (!editor.isEditable || card?.type.name !== TYPE) return false
  const content = html.trim() ? withoutCardIds(html, idAttribute(editor)) : ''
  if (!content && !text) return false
  const $after = state.doc.resolve(position + card.nodeSize)
  if (!$after.parent.canReplaceWith($after.index(), $after.index(), schema.nodes.paragraph)) return false

  view.dispatch(state.tr.setSelection(new GapCursor($after)))
  const event = pasteEvent(content, text)
  const isTaken =
    view.someProp('handleDOMEvents', handlers => handlers.paste?.(view, event)) || event.defaultPrevented
  if (!isTaken) content ? view.pasteHTML(content, event) : view.pasteText(text, event)
  startUndoStep(view.state)
  return !view.state.doc.eq(state.doc)
}

function pasteEvent(html: string, text: string): ClipboardEvent {
  const clipboardData = new DataTransfer()
  if (html) clipboardData.setData('text/html', html)
  if (text) clipboardData.setData('text/plain', text)
  return new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
}

function idAttribute({ extensionManager }: Editor): string {
  const name = extensionManager.extensions.find(each => each.name === 'uniqueID')?.options.attributeName
  return `data-${name ?? 'id'}`
}

const SHOWS_SOMETHING = 'img, video, audio, hr, table, messagelinkblot, [data-type]'

/** A pasted copy of a card is another card. Empty when the HTML shows nothing. */
function withoutCardIds(html: string, attribute: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const card of body.querySelectorAll(`messagelinkblot, [data-type="${TYPE}"]`))
    card.removeAttribute(attribute)
  return body.textContent?.trim() || body.querySelector(SHOWS_SOMETHING) ? body.innerHTML : ''
}
