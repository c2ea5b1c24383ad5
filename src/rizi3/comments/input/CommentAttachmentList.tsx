import { Download, File as FileIcon, Film, Image as ImageIcon, Music, RotateCw, X } from 'lucide-react'
import { getFileKind } from '../../../common/getFileKind.ts'
import { requestAttachmentPreview } from '../../blocks/files/requestMediaPreview.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { BusyIndicator } from '../../ui/controls/BusyIndicator.tsx'
import { IconButton } from '../../ui/controls/IconButton.tsx'
import { Icon } from '../../ui/Icon.tsx'
import type { CommentAttachment } from '../threads/commentAttachments.ts'

interface ListProps {
  attachments: readonly CommentAttachment[]
  /** Without it, the list is only read. */
  onRemove?(id: string): void
  onRetry?(id: string): void
  onCancel?(id: string): void
}

const ICONS = { image: ImageIcon, video: Film, audio: Music }

/** The files of a comment. The host opens and saves them. */
export function CommentAttachmentList({ attachments, onRemove, onRetry, onCancel }: ListProps) {
  const translate = useTranslate()
  if (!attachments.length) return null
  return (
    <ul className="memo-comment-files">
      {attachments.map(attachment => {
        const { id, name, url, status } = attachment
        const kind = getFileKind(name, attachment.type)
        const isStored = !status || status === 'success'
        const remove = isStored ? onRemove : onCancel
        const open = (action: 'preview' | 'download') =>
          requestAttachmentPreview({ id, name, url, type: kind, size: attachment.size }, action)
        return (
          <li key={id} data-status={status}>
            <button type="button" disabled={!isStored} onClick={() => open('preview')} title={name}>
              {isStored && kind === 'image' ? (
                <img src={url} alt="" />
              ) : (
                <Icon icon={ICONS[kind as keyof typeof ICONS] ?? FileIcon} />
              )}
              <span>{name}</span>
            </button>
            {status === 'uploading' && <BusyIndicator />}
            {status === 'error' && onRetry && (
              <IconButton
                icon={RotateCw}
                label={translate('common.retry.label')}
                data-size="small"
                onClick={() => onRetry(id)}
              />
            )}
            {isStored && !onRemove && (
              <IconButton
                icon={Download}
                label={translate('common.download.label')}
                data-size="small"
                onClick={() => open('download')}
              />
            )}
            {remove && (
              <IconButton
                icon={X}
                label={translate('common.remove.label')}
                data-size="small"
                onClick={() => remove(id)}
              />
            )}
          </li>
        )
      })}
    </ul>
  )
}
