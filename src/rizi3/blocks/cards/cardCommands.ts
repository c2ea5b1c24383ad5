import type { Editor } from '@tiptap/core'
import { isRecord } from '../../../common/isRecord.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { Platform } from '../../shell/platform.ts'
import { buildClipboardHtml } from '../actions/buildClipboardHtml.ts'
import { copyOrCutBlock } from '../actions/copyOrCutBlock.ts'
import { runMessageLinkCardCommand } from '../messageLink/messageLinkCommands.ts'
import { describeCardToolbar } from './cardCapabilities.ts'
import { findCardById } from './cardElement.ts'
import { CARD_COMMAND_ACTIONS } from './cardToolbarEntries.ts'
import { deselectCard } from './deselectCard.ts'
import { type CardCommand, parseCardCommand } from './parseCardCommand.ts'
import { runCardAction } from './runCardAction.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToPage {
    /** What the user chose in the menu that the host drew for a card. */
    'editor.card.actions': CardCommand
  }
}

/** What only looks at a memo that this build can't edit. */
const COMPAT_ALLOWED_CARD_COMMANDS = ['download', 'expand', 'close']

/** Lets the host's card menu act on the cards of an editor, until the returned function is called. */
export function listenCardCommands(editor: Editor): () => void {
  return hostBus.on('editor.card.actions', (message, requestId) => runCardCommand(editor, message, requestId))
}

/** Does what the host's menu says. The card may be gone, or no longer offer it: then nothing happens. */
export function runCardCommand(
  editor: Editor,
  message: unknown,
  id = requestIdOf(message),
): Promise<void> | void {
  const request = parseCardCommand(message)
  if (!request || editor.isDestroyed) return
  if (request.cardType === 'messageLinkBlot') return runMessageLinkCardCommand(editor, request, id)
  const { cardId, cardType, command } = request
  if (isCompatBlocked() && !COMPAT_ALLOWED_CARD_COMMANDS.includes(command)) return
  if (command === 'close') return deselectCard(editor, cardId, cardType)

  const card = findCardById(editor, cardId, cardType)
  const shown = card && describeCardToolbar({ editor, card: card.element })
  if (!card || shown?.cardId !== cardId || shown.cardType !== cardType || !shown.show[command]) return
  if (command === 'copy' || command === 'cut') return copyForHost(editor, request, card.position, id)
  runCardAction(editor, card, CARD_COMMAND_ACTIONS[command])
}

async function copyForHost(
  editor: Editor,
  { cardId, cardType, command }: CardCommand,
  position: number,
  id?: string,
) {
  const copyCardHTML = hostBus.copyCardHTML
  if (!id || !copyCardHTML) return
  const isPicture = cardType === 'image' && command === 'copy' && Platform.isApp() && Platform.isIOS()
  const isCopied = isPicture
    ? await copyCardHTML(id, pictureHtml(editor, position))
    : (await copyOrCutBlock(editor, position, {
        cut: command === 'cut',
        isAllowed: () => !isCompatBlocked(),
        write: slice => copyCardHTML(id, buildClipboardHtml(editor, slice)),
        refocus: false,
      })) === 'ok'
  if (isCopied && !editor.isDestroyed) deselectCard(editor, cardId, cardType)
}

/** iOS makes a picture of a bare image alone. */
function pictureHtml(editor: Editor, position: number): string {
  const { src, alt, width } = editor.state.doc.nodeAt(position)?.attrs ?? {}
  const image = document.implementation.createHTMLDocument().createElement('img')
  image.setAttribute('src', typeof src === 'string' ? src : '')
  if (typeof alt === 'string' && alt) image.alt = alt
  if (Number.isFinite(width) && width > 0) image.style.width = `${width}px`
  return image.outerHTML
}

function isCompatBlocked(): boolean {
  return useEditorStore.getState().compatBlocked
}

function requestIdOf(message: unknown): string | undefined {
  return isRecord(message) && typeof message.id === 'string' ? message.id : undefined
}
