import { X } from 'lucide-react'
import { formatFileSize } from '../../../common/formatFileSize.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { getFileIcon } from '../files/getFileIcon.ts'
import type { FileUploadItem } from './fileUpload.ts'

/** One file on its way: a picture or film with its thumbnail, anything else as a card. */
export function UploadItemPreview({ fileItem, onRemove }: { fileItem: FileUploadItem; onRemove(): void }) {
  const translate = useTranslate()
  const { fileName, fileSize, fileType, thumbnailUrl, status, progress } = fileItem
  const { Icon: FileIcon, color } = getFileIcon(fileType, fileName)
  const failure = status === 'error' && <em role="alert">{translate('share.toast.upload.failed')}</em>
  const percentage = status === 'uploading' && <output>{Math.round(progress)}%</output>
  const bar = status === 'uploading' && (
    <progress max={100} value={progress} aria-label={fileName || translate('common.loading.label')} />
  )
  const remove = (
    <IconButton
      icon={X}
      label={translate('common.remove.label')}
      onClick={event => {
        event.stopPropagation()
        onRemove()
      }}
    />
  )

  if (fileType === 'image' && thumbnailUrl) {
    return (
      <div className="richkit-image-upload-image-preview" data-status={status}>
        <img src={thumbnailUrl} alt={fileName} draggable={false} />
        <div>
          {failure}
          {percentage}
          {remove}
        </div>
        {bar}
      </div>
    )
  }
  return (
    <div className="richkit-file-card" data-status={status}>
      {thumbnailUrl ? (
        <img src={thumbnailUrl} alt="" draggable={false} />
      ) : (
        <span className="file-icon" data-file-color={color}>
          <Icon icon={FileIcon} />
        </span>
      )}
      <div>
        <strong title={fileName}>{fileName || translate('memo.file.unnamed')}</strong>
        {failure || <small>{formatFileSize(fileSize)}</small>}
      </div>
      {percentage}
      {remove}
      {bar}
    </div>
  )
}
