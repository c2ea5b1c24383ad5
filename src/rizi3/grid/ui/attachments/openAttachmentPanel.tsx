import { t } from '../../core/index.ts'
import { GridPopover } from '../popovers/GridPopover.tsx'
import { mountPanel } from '../popovers/mountPanel.ts'
import type { ClosePanel, ValueInputRequest } from '../runtimeHooks.ts'
import { AttachmentPanel } from './AttachmentPanel.tsx'
import { getAttachmentServices } from './attachmentField.ts'

/** Shows the files of a cell beside it. */
export function openAttachmentPanel(request: ValueInputRequest): ClosePanel {
  const { anchor, field } = request
  const services = getAttachmentServices()
  const context = { ...request, fieldId: field.fieldId }
  return mountPanel(close => (
    <GridPopover anchor={anchor} label={field.name} onClose={close}>
      {services ? (
        <AttachmentPanel context={context} services={services} />
      ) : (
        <p role="alert" className="grid-remark">
          {t('memo.database.attachment.unavailable')}
        </p>
      )}
    </GridPopover>
  ))
}
