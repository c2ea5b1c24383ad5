import { useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { Dialog } from '../../ui/overlays/Dialog.tsx'

interface RecordAgainDialogProps {
  onClose(): void
  onConfirm(): void
}

/** Asks before a new meeting takes the place of the card's last one: undo doesn't bring that back. */
export function RecordAgainDialog({ onClose, onConfirm }: RecordAgainDialogProps) {
  const translate = useTranslate()
  return (
    <Dialog
      open
      onClose={onClose}
      title={translate('memo.meeting.record.again')}
      actions={
        <>
          <Button onClick={onClose}>{translate('common.cancel.label')}</Button>
          <Button data-style="primary" className="is-destructive" onClick={onConfirm}>
            {translate('memo.meeting.start')}
          </Button>
        </>
      }
    >
      {translate('memo.meeting.record.again.loss')}
    </Dialog>
  )
}
