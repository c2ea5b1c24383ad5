import { hashText } from '../../../common/hashText.ts'

/** Readable under white text and, as text, on a white page. */
const COLORS = [
  '#7a3fd1',
  '#0f766e',
  '#b4470a',
  '#1d4ed8',
  '#a21caf',
  '#15803d',
  '#be123c',
  '#0369a1',
  '#8a6100',
  '#4b5563',
]

/** The colour of somebody whose host names none: always the same one for the same text. */
export function personColor(text: string): string {
  return COLORS[hashText(text) % COLORS.length]
}
