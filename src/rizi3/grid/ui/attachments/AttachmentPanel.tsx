import { Download, GripVertical, Plus, RotateCw, X } from 'lucide-react'
import { type DragEvent, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { formatFileSize } from '../../../../common/formatFileSize.ts'
import { getFileIcon } from '../../../blocks/files/getFileIcon.ts'
import { useTranslate } from '../../../shell/i18n.ts'
import { IconButton } from '../../../ui/controls/IconButton.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { type AttachmentFileType, type GridAttachment, getRuntime } from '../../core/index.ts'
import { subscribeCellImages } from '../cells/imageCache.ts'
import type { AttachmentCellContext, UploadTask } from './attachmentController.ts'
import { attachmentController } from './attachmentController.ts'
import type { FileServices } from './attachmentField.ts'
import attachmentStyles from './attachments.css?inline'
import { fileUrl, previewUrl, resolveFileUrl } from './previewUrl.ts'

addStyles(attachmentStyles)

interface AttachmentPanelProps {
  context: AttachmentCellContext & { subscribe?(listener: () => void): () => void }
  services: FileServices
}

/** The files of a cell: to look at, add, put in order and take out. */
export function AttachmentPanel({ context, services }: AttachmentPanelProps) {
  const translate = useTranslate()
  const [cell] = useState(() => attachmentController(context, services))
  const tasks = useSyncExternalStore(cell.subscribe, cell.tasks)
  const [, redraw] = useState(0)
  const [error, setError] = useState('')
  const [dragged, setDragged] = useState<string | null>(null)
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    const endings = [
      cell.mountPanel(),
      context.subscribe?.(() => redraw(count => count + 1)),
      subscribeCellImages(() => redraw(count => count + 1)),
    ]
    return () => {
      for (const end of endings) end?.()
    }
  }, [cell, context])

  const files = cell.current()
  const isEditable = cell.isEditable()
  const fail = (reason: unknown) => setError(reason instanceof Error ? reason.message : String(reason))

  function add(added: readonly File[]) {
    setError('')
    try {
      if (added.length) cell.add(added)
    } catch (reason) {
      fail(reason)
    }
  }

  function change(next: (files: GridAttachment[]) => GridAttachment[]) {
    setError('')
    cell.commit(next).catch(fail)
  }

  function drop(event: DragEvent, before: string) {
    if (!dragged || dragged === before) return
    event.preventDefault()
    event.stopPropagation()
    change(all => {
      const moved = all.find(file => file.fileId === dragged)
      const place = all.findIndex(file => file.fileId === before)
      return moved && place >= 0 ? all.filter(file => file !== moved).toSpliced(place, 0, moved) : all
    })
    setDragged(null)
  }

  async function download(file: GridAttachment) {
    try {
      if (services.download) return await services.download(file, context)
      const url = await resolveFileUrl(file, context, services)
      if (!url) throw new Error(translate('memo.database.attachment.unavailable'))
      Object.assign(document.createElement('a'), {
        href: url,
        download: file.fileName,
        target: '_blank',
        rel: 'noopener',
      }).click()
    } catch (reason) {
      fail(reason)
    }
  }

  async function open(file: GridAttachment) {
    try {
      if (services.open) return services.open({ ...file, url: fileUrl(file, context, services) }, context)
      const url = await resolveFileUrl(file, context, services)
      if (url?.startsWith('blob:')) window.open(url, '_blank', 'noopener')
      else if (url) getRuntime().openLink?.(url)
    } catch (reason) {
      fail(reason)
    }
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: dropping is a short way for the mouse
    <div
      className="grid-files"
      onDragOver={event => event.preventDefault()}
      onDrop={event => {
        event.preventDefault()
        if (isEditable) add([...event.dataTransfer.files])
      }}
    >
      <ul>
        {files.map(file => (
          <li
            key={file.fileId}
            data-attachment-id={file.fileId}
            data-dragging={file.fileId === dragged}
            draggable={isEditable && files.length > 1}
            onDragStart={() => setDragged(file.fileId)}
            onDragEnd={() => setDragged(null)}
            onDrop={event => drop(event, file.fileId)}
          >
            {isEditable && files.length > 1 && (
              <Icon icon={GripVertical} size={14} className="grid-picker-grip" />
            )}
            <button type="button" className="grid-file" onClick={() => void open(file)}>
              <FilePicture file={file} url={previewUrl(file, context, services)} />
              <span>
                <span>{file.fileName}</span>
                <small>{formatFileSize(file.fileSize)}</small>
              </span>
            </button>
            <IconButton
              icon={Download}
              data-size="small"
              label={translate('common.download.label')}
              onClick={() => void download(file)}
            />
            {isEditable && (
              <IconButton
                icon={X}
                data-size="small"
                label={`${translate('common.delete.label')}: ${file.fileName}`}
                showTooltip={false}
                onClick={() => change(all => all.filter(each => each.fileId !== file.fileId))}
              />
            )}
          </li>
        ))}
        {tasks.map(task => (
          <Upload
            key={task.id}
            task={task}
            onCancel={() => cell.cancel(task.id)}
            onRetry={() => cell.retry(task.id)}
          />
        ))}
      </ul>
      {error && <p role="alert">{error}</p>}
      {isEditable && (
        <button type="button" className="richkit-menu-item" onClick={() => field.current?.click()}>
          <Icon icon={Plus} />
          {translate('memo.database.attachment.add')}
        </button>
      )}
      <input
        ref={field}
        type="file"
        multiple
        hidden
        onChange={event => {
          add([...(event.target.files ?? [])])
          event.target.value = ''
        }}
      />
    </div>
  )
}

function Upload({ task, onCancel, onRetry }: { task: UploadTask; onCancel(): void; onRetry(): void }) {
  const translate = useTranslate()
  const { file, progress, error } = task
  return (
    <li>
      <span className="grid-file">
        <FilePicture file={{ fileName: file.name, type: 'File' }} />
        <span>
          <span>{file.name}</span>
          <small data-error={error !== undefined}>{error ?? `${Math.round(progress)}%`}</small>
        </span>
      </span>
      {error !== undefined && (
        <IconButton
          icon={RotateCw}
          data-size="small"
          label={translate('common.retry.label')}
          onClick={onRetry}
        />
      )}
      <IconButton
        icon={X}
        data-size="small"
        label={translate('common.cancel.label')}
        showTooltip={false}
        onClick={onCancel}
      />
    </li>
  )
}

const KINDS = { Image: 'image', Video: 'video', Audio: 'audio', File: 'file' } as const

/** A file's own picture, else the icon of its kind. */
export function FilePicture({
  file,
  url,
}: {
  file: { fileName: string; type: AttachmentFileType }
  url?: string
}) {
  const [failed, setFailed] = useState<string>()
  if (url && url !== failed) {
    return <img src={url} alt="" draggable={false} onError={() => setFailed(url)} />
  }
  const { Icon: FileIcon, color } = getFileIcon(KINDS[file.type], file.fileName)
  return (
    <span className="grid-file-icon" data-file-color={color}>
      <Icon icon={FileIcon} size={18} />
    </span>
  )
}
