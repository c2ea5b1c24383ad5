import type { Editor, Range } from '@tiptap/core'
import { hashText } from '../../../common/hashText.ts'
import { getRangeTexts } from '../../collab/anchors/anchorText.ts'
import { type SelectedPart, selectedPart } from '../../editing/content/selectedPart.ts'
import { useEditorStore } from '../../shell/editorStore.ts'

/** What the host's AI features know of the selection before they ask for its content. */
export interface AiSelectionSnapshot {
  /** Nothing is selected that they could work with. */
  empty: boolean
  length: number
  preview: string
  /** The preview is only the beginning. */
  truncated: boolean
  range: Range
  kind: 'text' | 'atom'
  /** Tells whether the text is still the same. */
  fingerprint?: string
  /** The memo holds more than this build can show. */
  degraded?: boolean
}

export const EMPTY_SELECTION: AiSelectionSnapshot = {
  empty: true,
  length: 0,
  preview: '',
  truncated: false,
  range: { from: 0, to: 0 },
  kind: 'text',
}

export function buildAiSelectionSnapshot(editor: Editor): AiSelectionSnapshot {
  if (useEditorStore.getState().compatBlocked) return { ...EMPTY_SELECTION, degraded: true }
  const part = selectedPart(editor)
  if (!part) return EMPTY_SELECTION
  const { from, to, isAtom } = part
  const { text, plainText } = textsOf(part)
  const range = { from, to }
  if (isAtom) return { ...EMPTY_SELECTION, empty: false, range, kind: 'atom' }
  if (!plainText) return EMPTY_SELECTION
  const fingerprint = hashText(text).toString(16)
  return { empty: false, length: text.length, ...shorten(plainText), range, kind: 'text', fingerprint }
}

/** What is selected as people read it, and its mere words. */
export function textsOf({ content }: SelectedPart): { text: string; plainText: string } {
  const { text, plainText } = getRangeTexts(content, 0, content.content.size, '\n')
  return { text, plainText: plainText.trim() }
}

const PREVIEW_LENGTH = 200

/** The beginning of a text, without half a letter at its end. */
export function shorten(text: string): { preview: string; truncated: boolean } {
  const letters = [...text.slice(0, 2 * PREVIEW_LENGTH + 2)].slice(0, PREVIEW_LENGTH)
  const preview = letters.join('')
  return { preview, truncated: preview.length < text.length }
}
