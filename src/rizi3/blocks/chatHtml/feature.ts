import type { Feature } from '../../editing/features.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import chatStyles from './chatHtml.css?inline'
import { CustomBlot } from './customBlot.ts'

addStyles(chatStyles, 'blocks')

export const chatHtml: Feature = {
  extensions: { document: () => [CustomBlot], display: () => [CustomBlot] },
  blocks: { customBlot: { hasId: true, kind: 'component', isCommentable: true } },
}
