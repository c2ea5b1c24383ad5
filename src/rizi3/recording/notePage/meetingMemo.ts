import * as Y from 'yjs'
import { randomId } from '../../../common/randomId.ts'
import { useEditorStore } from '../../shell/editorStore.ts'
import { MEETING_CARD, type MeetingCardAttributes } from '../block/attributes.ts'
import { RecordingStatus } from '../status.ts'
import { getTranscriptArray, identityOf, readSentences } from '../transcript/cardTranscript.ts'
import type { TranscriptMessage } from '../transcript/messages.ts'

type CardElement = Y.XmlElement<Record<string, string | number | object | boolean>>

/** How long the host waits for the server to have everything, in ms. */
const MOST_SAVING = 3000

/** The meeting card in the memo of a meeting that the host records. No editor shows the memo meanwhile. */
export class MeetingMemo {
  constructor(
    private readonly yDoc: Y.Doc,
    readonly cardId: string,
  ) {}

  write(attributes: Partial<MeetingCardAttributes>) {
    const { card } = this
    if (!card) return
    this.yDoc.transact(() => {
      for (const [name, value] of Object.entries(attributes)) {
        if (value === null) card.removeAttribute(name)
        else if (card.getAttribute(name) !== value) card.setAttribute(name, value)
      }
    })
  }

  get status(): unknown {
    return this.card?.getAttribute('recordingStatus')
  }

  /** Notes when the recording began, once. */
  begin() {
    if (!this.card?.getAttribute('recordStartTime')) this.write({ recordStartTime: Date.now() })
  }

  private get card(): CardElement | undefined {
    return cardsIn(this.yDoc).find(each => each.getAttribute('cardId') === this.cardId)
  }

  /** Everybody in the memo reads along. Another page may have written the sentence already. */
  addSentence(sentence: TranscriptMessage) {
    const isKnown =
      sentence.segmentId && this.sentences.some(each => identityOf(each) === identityOf(sentence))
    if (!isKnown) getTranscriptArray(this.yDoc, this.cardId, null, false)?.push([sentence])
  }

  get sentences(): TranscriptMessage[] {
    return readSentences(this.yDoc, this.cardId, null)
  }
}

/** The id of the memo's first meeting card. A memo without one gets it. */
export function findOrInsertMeetingCard(yDoc: Y.Doc, preferredId?: string): string {
  const ids = cardsIn(yDoc).flatMap(card => (card.getAttribute('cardId') as string) || [])
  if (ids.length > 1) console.warn('[recording-note] 文档里存在多个 aiMeetingNote 节点，取第一个', ids)
  if (ids.length) return ids[0]
  const cardId = preferredId || randomId()
  const card: CardElement = new Y.XmlElement(MEETING_CARD)
  const attributes = { cardId, source: '', recordingStatus: RecordingStatus.IDLE }
  for (const [name, value] of Object.entries(attributes)) card.setAttribute(name, value)
  yDoc.getXmlFragment('default').push([card as Y.XmlElement])
  return cardId
}

function cardsIn(yDoc: Y.Doc): CardElement[] {
  const isCard = (type: unknown) => type instanceof Y.XmlElement && type.nodeName === MEETING_CARD
  return [...yDoc.getXmlFragment('default').createTreeWalker(isCard)] as unknown as CardElement[]
}

/** Settles when the server has all that was written, or at the latest after a few seconds. */
export async function untilSaved(): Promise<void> {
  const end = Date.now() + MOST_SAVING
  while (useEditorStore.getState().provider?.hasUnsyncedChanges && Date.now() < end)
    await new Promise(resolve => setTimeout(resolve, 50))
}
