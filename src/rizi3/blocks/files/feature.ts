import { File, Film, type LucideIcon, Music } from 'lucide-react'
import { messageTypeLabel } from '../../editing/blockTypes.ts'
import type { BlockType, Feature } from '../../editing/features.ts'
import { addStyles } from '../../ui/styleRoot.ts'
import { AudioBlot } from './audio.ts'
import { FileCard } from './fileCard.ts'
import fileStyles from './files.css?inline'
import { Video } from './video.ts'

addStyles(fileStyles, 'blocks')

const media = (icon: LucideIcon, messageType: number): BlockType => ({
  hasId: true,
  kind: 'component',
  isCommentable: true,
  label: messageTypeLabel(messageType),
  icon,
  cardActions: ['comment', 'trash'],
  hasOwnTools: true,
})

const nodes = [FileCard, Video, AudioBlot]

export const files: Feature = {
  extensions: { document: () => nodes, display: () => nodes },
  blocks: {
    fileCard: { ...media(File, 5), minCellWidth: 360 },
    video: { ...media(Film, 3), cardActions: ['caption', 'comment', 'trash'] },
    audioBlot: media(Music, 4),
  },
}
