import { Extension } from '@tiptap/core'
import { cleanForEditor } from '../../../common/cleanForEditor.ts'
import { registeredFeatures } from '../features.ts'

/**
 * Cleans HTML of the host, the clipboard or a server before an editor parses it. It keeps what the parse rules read:
 * plain HTML, and what features name in `readHtml`.
 */
export function cleanOutsideHtml(html: string): string {
  const reads = registeredFeatures().flatMap(({ readHtml }) => readHtml ?? [])
  return cleanForEditor(html, {
    elements: reads.flatMap(({ elements }) => elements ?? []),
    attributes: reads.flatMap(({ attributes }) => attributes ?? []),
  })
}

/** Cleans what is pasted and dropped, ahead of every other extension that changes it. */
export const CleanPaste = Extension.create({
  name: 'cleanPaste',
  priority: 10_000,
  transformPastedHTML: cleanOutsideHtml,
})
