import { getOrAdd } from '../../../../common/getOrAdd.ts'
import {
  type AttachmentServices,
  type CellAddress,
  type GridAttachment,
  safeAttachmentUrl,
} from '../../core/index.ts'
import { holdImage, requestAttachmentRepaint } from '../cells/imageCache.ts'

const MOST = 128
/** In ms. */
const MOST_RESOLVING = 10_000

/** By file, the address under which it can be shown now; null while nobody knows it. */
const resolved = new WeakMap<AttachmentServices, Map<string, string | null>>()

/** The address of a file, as far as it is known. Grids and panels are told when another one is. */
export function fileUrl(
  file: GridAttachment,
  cell: CellAddress,
  services?: AttachmentServices,
): string | undefined {
  if (!services?.resolve) return safeAttachmentUrl(file.url)
  const urls = getOrAdd(resolved, services, () => new Map())
  const known = urls.get(file.fileId)
  if (known === undefined) {
    urls.set(file.fileId, null)
    if (urls.size > MOST) urls.delete(urls.keys().next().value!)
    services
      .resolve(file, cell)
      .then(url => urls.set(file.fileId, safeAttachmentUrl(url) ?? null))
      .then(requestAttachmentRepaint, () => {})
  }
  return known ?? safeAttachmentUrl(file.url)
}

/** The address of a file, for whoever wants to open it now. */
export async function resolveFileUrl(
  file: GridAttachment,
  cell: CellAddress,
  services?: AttachmentServices,
): Promise<string | undefined> {
  if (services?.resolve) {
    const urls = getOrAdd(resolved, services, () => new Map())
    if (!urls.get(file.fileId)) {
      const url = await withinTime(services.resolve(file, cell))
      urls.set(file.fileId, safeAttachmentUrl(url) ?? null)
    }
  }
  return fileUrl(file, cell, services)
}

/** Loads the picture of a file, for `previewUrl` to name it, and keeps it until the returned function is called. */
export async function loadAttachmentImage(
  file: GridAttachment,
  cell: CellAddress,
  services?: AttachmentServices,
): Promise<() => void> {
  if (!file.thumbnailUrl && file.type === 'Image') await resolveFileUrl(file, cell, services)
  const url = previewUrl(file, cell, services)
  if (!url) throw new Error('Database 附件图片无法加载')
  return holdImage(url)
}

function withinTime<T>(work: Promise<T>): Promise<T> {
  let timer: ReturnType<typeof setTimeout>
  const limit = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error('Database 附件图片加载超时')), MOST_RESOLVING)
  })
  return Promise.race([work, limit]).finally(() => clearTimeout(timer))
}

/** A picture of a file, if there is one. */
export function previewUrl(
  file: GridAttachment,
  cell: CellAddress,
  services?: AttachmentServices,
): string | undefined {
  if (file.thumbnailUrl) return safeAttachmentUrl(file.thumbnailUrl)
  return file.type === 'Image' ? fileUrl(file, cell, services) : undefined
}
