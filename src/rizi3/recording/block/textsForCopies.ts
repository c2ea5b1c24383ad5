import type { MeetingCardAttributes } from './attributes.ts'

type Texts = Pick<
  MeetingCardAttributes,
  'summaryContent' | 'summaryContentJSON' | 'notesContent' | 'notesContentText'
>
type Draw = (texts: Texts) => HTMLElement[]

let draw: Draw = ({ summaryContent, notesContentText }) =>
  [summaryContent, notesContentText].flatMap(text => (text ?? '').split(/\n+/).filter(Boolean).map(drawLine))

function drawLine(text: string): HTMLElement {
  return Object.assign(document.createElement('p'), { textContent: text })
}

/** Summary and notes of a card as other programs show them. */
export const textsForCopies: Draw = texts => draw(texts)

/** The reader of Markdown loads with the first card that is drawn. Until then, copies have the lines as they are written. */
export function drawTextsForCopiesWith(other: Draw) {
  draw = other
}
