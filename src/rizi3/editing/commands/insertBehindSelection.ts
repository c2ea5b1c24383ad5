import type { Command, Content } from '@tiptap/core'
import { leaveSelection } from './leaveSelection.ts'

/** Inserts content behind what is selected, and scrolls to the caret below it. An empty line is replaced by blocks. */
export const insertBehindSelection =
  (content: Content): Command =>
  ({ chain }) =>
    chain().command(leaveSelection).insertContent(content).scrollIntoView().run()
