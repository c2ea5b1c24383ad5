import {
  type AttachmentServices,
  type CellAddress,
  type FieldImplementation,
  fieldImpl,
  type GridAttachment,
} from '../../core/index.ts'

/** What can be done with the files of cells. */
export interface FileServices extends AttachmentServices {
  /** Shows a file; without it the page opens its address. */
  open?(attachment: GridAttachment, cell: CellAddress): void
}

type AttachmentField = FieldImplementation & { services: FileServices }

/** How cells with files work: with these services. */
export const createAttachmentField = (services: FileServices): AttachmentField => ({ services })

export const getAttachmentServices = (): FileServices | undefined =>
  (fieldImpl('ATTACHMENT') as AttachmentField | undefined)?.services
