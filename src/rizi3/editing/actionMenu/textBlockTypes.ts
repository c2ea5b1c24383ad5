import type { Editor } from '@tiptap/core'
import type { ActionName } from '../actions.ts'

/** What a line of text can be turned into, in the order of the menus. Lists come first: their lines are paragraphs too. */
const TESTS = {
  text: editor => editor.isActive('paragraph'),
  heading1: editor => editor.isActive('heading', { level: 1 }),
  heading2: editor => editor.isActive('heading', { level: 2 }),
  heading3: editor => editor.isActive('heading', { level: 3 }),
  heading4: editor => editor.isActive('heading', { level: 4 }),
  taskList: editor => editor.isActive('taskList'),
  bulletList: editor => editor.isActive('bulletList'),
  orderedList: editor => editor.isActive('orderedList'),
} satisfies Partial<Record<ActionName, (editor: Editor) => boolean>>

export type TextBlockType = keyof typeof TESTS

export const TEXT_BLOCK_TYPES = Object.keys(TESTS) as TextBlockType[]

/** What the selected lines are. Of nested ones the more telling: a list rather than the paragraph in its item. */
export function textBlockTypeOf(editor: Editor): TextBlockType | undefined {
  return TEXT_BLOCK_TYPES.toReversed().find(type => TESTS[type](editor))
}
