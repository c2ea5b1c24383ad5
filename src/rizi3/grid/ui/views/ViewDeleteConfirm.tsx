import { useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Button } from '../../../ui/controls/Button.tsx'
import { Dialog } from '../../../ui/overlays/Dialog.tsx'

interface ViewDeleteConfirmProps {
  name: string
  remove(): Promise<unknown>
  close(): void
}

export function ViewDeleteConfirm({ name, remove, close }: ViewDeleteConfirmProps) {
  const translate = useTranslate()
  const [state, setState] = useState<'deleting' | 'failed'>()

  async function confirm() {
    if (state === 'deleting') return
    setState('deleting')
    try {
      await remove()
      close()
    } catch {
      setState('failed')
    }
  }

  return (
    <Dialog
      open
      onClose={state === 'deleting' ? undefined : close}
      title={translate('memo.database.view.delete.title', { name })}
      actions={
        <>
          <Button disabled={state === 'deleting'} onClick={close}>
            {translate('common.cancel.label')}
          </Button>
          <Button
            data-style="primary"
            className="is-destructive"
            disabled={state === 'deleting'}
            onClick={() => void confirm()}
          >
            {translate('common.delete.label')}
          </Button>
        </>
      }
    >
      {translate('memo.database.view.delete.description')}
      {state === 'failed' && <p role="alert">{translate('common.operation.failed.label')}</p>}
    </Dialog>
  )
}
