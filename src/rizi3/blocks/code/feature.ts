import type { Feature } from '../../editing/features.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import codeStyles from './code.css?inline'
import { CodeTools } from './codeTools.ts'

addStyles(codeStyles, 'blocks')

export const code: Feature = {
  extensions: {
    document: ({ isPreview = false }) => [CodeTools.configure({ isWritten: !isPreview })],
    display: () => [CodeTools.configure({ isWritten: false })],
  },
}
