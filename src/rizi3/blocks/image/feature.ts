import { Image } from 'lucide-react'
import { messageTypeLabel } from '../../editing/blockTypes.ts'
import type { Feature } from '../../editing/features.ts'
import { isQuickMode } from '../../shell/config/modes.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import imageStyles from './image.css?inline'
import { MemoImage } from './image.ts'

addStyles(imageStyles, 'blocks')

export const images: Feature = {
  extensions: {
    document: ({ isPreview = false }) => [
      MemoImage.configure({ resizable: !isPreview && !isQuickMode(), reuploads: !isPreview }),
    ],
    display: () => [MemoImage],
  },
  blocks: {
    image: {
      hasId: true,
      kind: 'component',
      isCommentable: true,
      label: messageTypeLabel(2),
      icon: Image,
      cardActions: ['align-left', 'align-center', 'align-right', 'caption', 'comment', 'trash'],
      hasOwnTools: true,
    },
  },
}
