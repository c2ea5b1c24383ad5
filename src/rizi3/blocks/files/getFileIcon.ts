import {
  File,
  FileArchive,
  FileAudio,
  FileImage,
  FileSpreadsheet,
  FileText,
  FileType,
  FileVideoCamera,
  type LucideIcon,
  Presentation,
} from 'lucide-react'
import type { FileKind } from '../../../common/getFileKind.ts'

/** By the ending of the name. Each kind of document is known by its colour, too. */
const ICONS: readonly (readonly [endings: string, icon: LucideIcon, color: FileColor])[] = [
  ['pdf', FileText, 'red'],
  ['doc docx', FileType, 'blue'],
  ['xls xlsx', FileSpreadsheet, 'green'],
  ['ppt pptx', Presentation, 'orange'],
  ['jpg jpeg png gif bmp webp svg ico', FileImage, 'quiet'],
  ['zip rar 7z tar gz', FileArchive, 'quiet'],
  ['txt', FileText, 'quiet'],
]

type FileColor = 'red' | 'blue' | 'green' | 'orange' | 'quiet'

export interface FileIcon {
  Icon: LucideIcon
  color: FileColor
}

/** The icon of a file, for `data-file-color` beside it. */
export function getFileIcon(kind: FileKind, fileName = ''): FileIcon {
  if (kind === 'image') return { Icon: FileImage, color: 'quiet' }
  if (kind === 'video') return { Icon: FileVideoCamera, color: 'quiet' }
  if (kind === 'audio') return { Icon: FileAudio, color: 'quiet' }
  const ending = fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase()
  const [, Icon, color] = ICONS.find(([endings]) => endings.split(' ').includes(ending)) ?? [
    '',
    File,
    'quiet',
  ]
  return { Icon, color: color as FileColor }
}
