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
  blocksWithId: ['image'],
  readHtml: {
    attributes: ['data-width', 'data-align', 'data-desc', 'data-reupload-status', 'data-file-id'],
  },
}
