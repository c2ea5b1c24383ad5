import { type TextKey, useTranslate } from '../../shell/i18n.ts'
import { Button } from '../../ui/controls/Button.tsx'
import { Dialog } from '../../ui/overlays/Dialog.tsx'

/** What takes away something that people have written or named in a card. */
export interface Loss {
  title: TextKey
  text: TextKey
  button: TextKey
  run(): void
}

interface LossDialogProps {
  loss: Loss
  onClose(): void
}

/** Asks before the card loses something that undo doesn't bring back. */
export function LossDialog({ loss: { title, text, button, run }, onClose }: LossDialogProps) {
  const translate = useTranslate()
  const confirm = () => {
    onClose()
    run()
  }
  return (
    <Dialog
      open
      onClose={onClose}
      title={translate(title)}
      actions={
        <>
          <Button onClick={onClose}>{translate('common.cancel.label')}</Button>
          <Button data-style="primary" className="is-destructive" onClick={confirm}>
            {translate(button)}
          </Button>
        </>
      }
    >
      {translate(text)}
    </Dialog>
  )
}
