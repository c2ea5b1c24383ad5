import { Plus } from 'lucide-react'
import { useEffect, useRef, useSyncExternalStore } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { attachments, type GridField, getRuntime } from '../../core/index.ts'
import { elementAnchor } from '../popovers/popoverAnchor.ts'
import type { ClosePanel } from '../runtimeHooks.ts'
import { FilePicture } from './AttachmentPanel.tsx'
import type { WatchedCell } from './attachmentController.ts'
import { getAttachmentServices } from './attachmentField.ts'
import { previewUrl } from './previewUrl.ts'

/** The files of a cell in its row's panel. They are changed at once: an upload may outlast the panel. */
export function AttachmentValue({ field, cell }: { field: GridField; cell: WatchedCell }) {
  const translate = useTranslate()
  const trigger = useRef<HTMLButtonElement>(null)
  const close = useRef<ClosePanel>(undefined)
  const files = attachments(useSyncExternalStore(cell.subscribe, cell.getCurrent))
  const services = getAttachmentServices()
  const canEdit = cell.canEdit()
  useEffect(() => () => close.current?.(), [])

  function open() {
    close.current?.()
    const anchor = elementAnchor(trigger.current!)
    close.current = getRuntime().panels?.valueInput?.({ ...cell, kind: 'attachment', field, anchor })
  }

  return (
    <button
      ref={trigger}
      type="button"
      className="grid-value grid-file-tiles"
      aria-haspopup="dialog"
      disabled={!files.length && !canEdit}
      onClick={open}
    >
      {files.map(file => (
        <span key={file.fileId} title={file.fileName}>
          <FilePicture file={file} url={previewUrl(file, cell, services)} />
          {file.type === 'File' && <span className="grid-file-name">{file.fileName}</span>}
        </span>
      ))}
      {canEdit ? (
        <span className="grid-file-icon" title={translate('memo.database.attachment.add')}>
          <Icon icon={Plus} size={16} />
        </span>
      ) : (
        !files.length && <span className="grid-value-empty">{translate('memo.database.value.empty')}</span>
      )}
    </button>
  )
}
