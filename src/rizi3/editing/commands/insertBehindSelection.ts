import type { Command, Content } from '@tiptap/core'
import type { Fragment } from '@tiptap/pm/model'
import { leaveSelection } from './leaveSelection.ts'

/** Inserts content behind what is selected, and scrolls to the caret below it. An empty line is replaced by blocks. */
export const insertBehindSelection =
  (content: Content | Fragment): Command =>
  ({ chain }) =>
    chain().command(leaveSelection).insertContent(content).scrollIntoView().run()
