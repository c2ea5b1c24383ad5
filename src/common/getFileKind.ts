export type FileKind = 'image' | 'video' | 'audio' | 'file'

const ENDINGS: readonly (readonly [FileKind, string])[] = [
  ['image', 'jpg jpeg png gif bmp webp svg ico'],
  ['video', 'mp4 avi mov wmv flv webm mkv m4v'],
  ['audio', 'mp3 wav flac aac ogg wma m4a amr'],
]

/** What kind of file it is, by its MIME type, else by the ending of its name. */
export function getFileKind(file: File | string, mimeType?: string): FileKind {
  const [name, type] = typeof file === 'string' ? [file, mimeType] : [file.name, mimeType ?? file.type]
  const ending = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  const match =
    ENDINGS.find(([kind]) => type?.startsWith(`${kind}/`)) ??
    ENDINGS.find(([, all]) => all.split(' ').includes(ending))
  return match?.[0] ?? 'file'
}
