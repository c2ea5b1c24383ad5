import { useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { Dialog } from '../../ui/overlays/Dialog.tsx'

interface RecordAgainDialogProps {
  /** Whether the meeting goes on: then only the summary is written anew. */
  isContinued: boolean
  onClose(): void
  onConfirm(): void
}

/** Asks before a recording takes away what people have written or named in the card: undo doesn't bring that back. */
export function RecordAgainDialog({ isContinued, onClose, onConfirm }: RecordAgainDialogProps) {
  const translate = useTranslate()
  return (
    <Dialog
      open
      onClose={onClose}
      title={translate(isContinued ? 'memo.meeting.continue' : 'memo.meeting.record.again')}
      actions={
        <>
          <Button onClick={onClose}>{translate('common.cancel.label')}</Button>
          <Button data-style="primary" className="is-destructive" onClick={onConfirm}>
            {translate(isContinued ? 'memo.meeting.continue' : 'memo.meeting.start')}
          </Button>
        </>
      }
    >
      {translate(isContinued ? 'memo.meeting.continue.loss' : 'memo.meeting.record.again.loss')}
    </Dialog>
  )
}
