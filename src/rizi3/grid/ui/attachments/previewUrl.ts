import { getOrAdd } from '../../../../common/getOrAdd.ts'
import {
  type AttachmentServices,
  type CellAddress,
  type GridAttachment,
  safeAttachmentUrl,
} from '../../core/index.ts'
import { requestAttachmentRepaint } from '../cells/imageCache.ts'

const MOST = 128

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

/** A picture of a file, if there is one. */
export function previewUrl(
  file: GridAttachment,
  cell: CellAddress,
  services?: AttachmentServices,
): string | undefined {
  if (file.thumbnailUrl) return safeAttachmentUrl(file.thumbnailUrl)
  return file.type === 'Image' ? fileUrl(file, cell, services) : undefined
}
