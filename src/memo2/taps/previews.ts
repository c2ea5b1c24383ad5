import { MemoCommand } from '../commands.ts'
import { MemoFileType } from '../media/nativeFiles.ts'
import { sendMemoCommand } from '../senders.ts'
import { resetMemoAudioButtons } from './audio.ts'

/** Reads what a piece says of itself. */
type Read = (name: string) => string

const readerOf =
  (piece: Element): Read =>
  name =>
    piece.getAttribute(name) ?? ''

/** One entry of the list through which the app's preview can be swiped. */
function mediaItem(read: Read) {
  return {
    expireTime: 0,
    fileName: read('data-name'),
    id: read('data-id'),
    localId: read('data-localid'),
    msgId: read('data-msgid'),
    receiveId: read('data-receiveid'),
    senderid: read('data-senderid'),
    taskType: Number(read('data-tasktype')),
    type: Number(read('data-type')) || MemoFileType.image,
    url: read('src') || read('data-src'),
    width: Number(read('data-width')),
    height: Number(read('data-height')),
    size: Number(read('data-filesize')),
  }
}

/** Opens the app's preview of pictures and videos at the one that was tapped. */
export function openMemoMediaPreview(tapped: Element, root: ParentNode): void {
  resetMemoAudioButtons(root)
  const media = [...root.querySelectorAll('.is-video, .is-picture')]
  sendMemoCommand({
    cmdId: MemoCommand.MEDIA_PREVIEW,
    params: {
      index: media.indexOf(tapped),
      type: MemoFileType.image,
      mediaList: media.map(each => mediaItem(readerOf(each))),
    },
  })
}

/** What the app needs to open a file or play a clip. */
export function fileInfo(piece: Element) {
  const read = readerOf(piece)
  return {
    expireTime: Number(read('data-expiretime')),
    fileName: read('data-name') || (piece.querySelector('.file-name')?.textContent ?? ''),
    id: read('data-id'),
    localId: read('data-localid'),
    msgId: read('data-msgid'),
    receiverId: read('data-receiverid'),
    senderId: read('data-senderid'),
    taskType: Number(read('data-tasktype')),
    type: Number(read('data-type')),
    url: read('data-src') || read('src'),
    width: Number(read('data-width')),
    height: Number(read('data-height')),
    size: Number(read('data-filesize')),
  }
}

export function openFilePreview(file: Element): void {
  sendMemoCommand({ cmdId: MemoCommand.FILE_PREVIEW, params: fileInfo(file) })
}

/** Opens the mail that a card stands for. */
export function openEmailPreview(card: Element): void {
  const params = Object.fromEntries(
    Array.from(card.attributes, ({ name, value }) => [name, value]).filter(([name]) =>
      name.startsWith('data-'),
    ),
  )
  const link = card.querySelector('a')?.getAttribute('href') ?? ''
  sendMemoCommand({
    cmdId: MemoCommand.EMAIL_PREVIEW,
    params: { id: card.id, url: link, content: card.textContent?.trim() ?? '', ...params },
  })
}
