import type { Editor } from '@tiptap/core'

/** Whether the editor's kit has an extension, or all of several. */
export function hasEditorExtensions(
  { extensionManager }: Editor,
  names: string | readonly string[],
): boolean {
  const known = new Set(extensionManager.extensions.map(({ name }) => name))
  return [names].flat().every(name => known.has(name))
}
