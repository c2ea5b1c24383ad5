import { hashText } from '../../../../common/hashText.ts'

/** Readable under white text, and told apart. */
const COLORS = [
  '#c2410c',
  '#b45309',
  '#4d7c0f',
  '#15803d',
  '#0f766e',
  '#0369a1',
  '#1d4ed8',
  '#6d28d9',
  '#a21caf',
  '#be123c',
]

/** The same colour for a user everywhere; undefined without an id. */
export function personColorForId(userId: string): string | undefined {
  return userId ? COLORS[Math.abs(hashText(userId)) % COLORS.length] : undefined
}
