import type { Feature } from '../../editing/features.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { AudioBlot } from './audio.ts'
import { FileCard } from './fileCard.ts'
import fileStyles from './files.css?inline'
import { Video } from './video.ts'

addStyles(fileStyles, 'blocks')

const nodes = [FileCard, Video, AudioBlot]

export const files: Feature = {
  extensions: { document: () => nodes, display: () => nodes },
  blocksWithId: ['fileCard', 'video', 'audioBlot'],
}
