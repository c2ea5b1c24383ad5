import { NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react'
import { Upload } from 'lucide-react'
import { type DragEvent, type ReactNode, Suspense, useState } from 'react'
import { useEditorEditable } from '../../editing/focus/followEditable.ts'
import { useTranslate } from '../../shell/i18n.ts'
import { keepFocus } from '../../ui/controls/keepFocus.ts'
import { Icon } from '../../ui/Icon.tsx'
import { onDemand } from '../../ui/onDemand.ts'
import { needsReupload } from '../image/isOwnHostImage.ts'
import { claimPlaceholder, useIsClaimedByOthers } from './claimPlaceholder.ts'
import { useFileUpload } from './fileUpload.ts'
import {
  chooseFiles,
  dismissPlaceholder,
  type PlaceholderAttributes,
  placeholderUpload,
} from './placeholderUploads.ts'

/** Its buttons bring tooltips along, which a memo doesn't need to open. */
const UploadItemPreview = onDemand(async () => ({
  default: (await import('./UploadItemPreview.tsx')).UploadItemPreview,
}))

/** Shows the files that are on their way. Without any, it takes dropped files and lets the user choose some. */
export function UploadPlaceholder({ node, editor, extension, selected }: ReactNodeViewProps) {
  const translate = useTranslate()
  const attributes = node.attrs as PlaceholderAttributes
  const isClaimed = useIsClaimedByOthers(editor, attributes.nodeId)
  const takesFiles = useEditorEditable(editor) && !isClaimed
  const upload = placeholderUpload(attributes, extension.options.upload)
  const { fileItems, uploadFiles, removeFileItem } = useFileUpload(upload)
  const isUploading = fileItems.some(({ status }) => status === 'uploading')
  const remove = (id: string) => {
    removeFileItem(id)
    if (!upload.getItems().length) dismissPlaceholder(editor, attributes.nodeId)
  }
  return (
    <NodeViewWrapper
      className={`richkit-image-upload ${selected ? 'is-selected' : ''}`}
      contentEditable={false}
    >
      {fileItems.length > 0 ? (
        // The host begins no other upload while this class is there.
        <div className={isUploading ? 'richkit-image-upload-previews' : 'richkit-image-upload-ended'}>
          <Suspense>
            {fileItems.map(item => (
              <UploadItemPreview key={item.id} fileItem={item} onRemove={() => remove(item.id)} />
            ))}
          </Suspense>
        </div>
      ) : needsReupload(attributes.url) ? (
        <img src={attributes.url} alt="" />
      ) : takesFiles ? (
        <UploadDragArea
          onFile={files => {
            claimPlaceholder(editor, attributes.nodeId)
            void uploadFiles(files)
          }}
        >
          <button
            type="button"
            onMouseDown={keepFocus}
            onClick={() => chooseFiles(editor, attributes, upload)}
          >
            <Icon icon={Upload} />
            {translate('memo.upload.choose')}
          </button>
        </UploadDragArea>
      ) : (
        <p>{translate('memo.upload.waiting')}</p>
      )}
    </NodeViewWrapper>
  )
}

/** Takes files that are dropped on it. */
export function UploadDragArea({ onFile, children }: { onFile(files: File[]): void; children: ReactNode }) {
  const [isOver, setOver] = useState(false)
  const handle =
    (change: (event: DragEvent<HTMLDivElement>) => void) => (event: DragEvent<HTMLDivElement>) => {
      event.preventDefault()
      event.stopPropagation()
      change(event)
    }
  const leave = ({ currentTarget, relatedTarget }: DragEvent<HTMLDivElement>) => {
    if (!currentTarget.contains(relatedTarget as Node | null)) setOver(false)
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside does the same
    <div
      className={`richkit-image-upload-drag-area ${isOver ? 'drag-active drag-over' : ''}`}
      onDragEnter={handle(() => setOver(true))}
      onDragOver={handle(() => setOver(true))}
      onDragLeave={handle(leave)}
      onDrop={handle(({ dataTransfer }) => {
        setOver(false)
        if (dataTransfer.files.length) onFile([...dataTransfer.files])
      })}
    >
      {children}
    </div>
  )
}
