import { inNote } from './noteRoot.ts'
import { showOnly } from './ownState.ts'

const FILE_TYPES: Record<string, string> = {
  video: 'mp4 avi mov wmv mkv flv m4v rmvb 3gp webm',
  image: 'png jpeg jpg gif tiff tif bmp svg webp',
  word: 'doc docx docm dot dotx dotm docb',
  excel: 'xls xlsx xlsm xlsb xlt xltx xltm xlam',
  ppt: 'ppt pptx pptm pot potx potm ppa ppam',
  pdf: 'pdf pdfa pdfx fdf pdx xfdf',
  zip: 'zip rar 7z tar gz bz2 xz z',
  txt: 'txt',
}

/** The text after the last dot of a file name, in lower case, or an empty text. */
export function extensionOf(fileName: string): string {
  return /\.([^.]+)$/.exec(fileName)?.[1].toLowerCase() ?? ''
}

/** The icon class for a file name. */
export function H5FileConvertFn(fileName: string): string {
  const extension = extensionOf(fileName)
  const type = Object.keys(FILE_TYPES).find(each => FILE_TYPES[each].split(' ').includes(extension))
  return `h5-image-${type ?? 'default'}`
}

/** Gives every file piece the icon of its type. */
export function handleConvertFileIcon() {
  for (const file of inNote('.is-file')) {
    const name = file.querySelector('.file-block .file-name')?.textContent.trim() || '.'
    for (const icon of file.querySelectorAll('.file-img')) {
      showOnly(icon, ['class'], () => icon.classList.add(H5FileConvertFn(name)))
    }
  }
}
