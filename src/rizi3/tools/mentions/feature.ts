import { AtSign } from 'lucide-react'
import type { Feature, MemoAction } from '../../editing/features.ts'
import { startTyping } from '../../editing/keyboard/typeBehindBlocks.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { CrossOrgInsertGuard } from './crossOrgInsertGuard.ts'
import { insertHostMention } from './insertHostMention.ts'
import { MentionTools } from './MentionTools.tsx'
import mentionStyles from './mention.css?inline'
import { isInAddress } from './mentionMenu.ts'
import { Mention } from './mentionNode.ts'

declare module '../../editing/features.ts' {
  interface FeatureActions {
    mention: MemoAction
  }
}

addStyles(mentionStyles, 'blocks')

export const mentions: Feature = {
  extensions: {
    document: () => [Mention, CrossOrgInsertGuard],
    display: () => [Mention],
    comment: () => [Mention.configure({ context: 'COMMENT' }), CrossOrgInsertGuard],
  },
  actions: {
    mention: {
      text: 'editor.mention.label',
      icon: AtSign,
      isAllowed: ({ state }, { $to } = state.selection) => !$to.parent.type.spec.code,
      // Types the sign for the user: that opens the list of people.
      request({ view }) {
        view.focus()
        const transaction = startTyping(view.state)
        const sign = isInAddress(transaction.selection.$from) ? ' @' : '@'
        view.dispatch(transaction.insertText(sign).scrollIntoView())
      },
    },
  },
  hostCommands: { 'editor.insert.mention': insertHostMention },
  frame: { besideText: MentionTools },
}
