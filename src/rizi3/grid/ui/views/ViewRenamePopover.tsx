import { type RefObject, useEffect, useMemo, useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Button } from '../../../ui/controls/Button.tsx'
import { TextField } from '../../../ui/controls/TextField.tsx'
import { GridPopover } from '../popovers/GridPopover.tsx'
import { elementAnchor } from '../popovers/popoverAnchor.ts'
import { saveBeforeLeaving } from '../saveBeforeLeaving.ts'

const LONGEST_NAME = 200

interface ViewRenamePopoverProps {
  name: string
  anchor: RefObject<HTMLElement | null>
  save(name: string): Promise<unknown>
  close(): void
}

export function ViewRenamePopover({ name, anchor, save, close }: ViewRenamePopoverProps) {
  const translate = useTranslate()
  const [text, setText] = useState(name)
  const [state, setState] = useState<'saving' | 'failed'>()
  const trimmed = text.trim()
  const isValid = trimmed !== '' && trimmed.length <= LONGEST_NAME
  const place = useMemo(() => {
    const tab = anchor.current?.querySelector<HTMLElement>('[data-active="true"]')
    return elementAnchor(tab ?? anchor.current!)
  }, [anchor])

  // Only "Save" stores the name, so the browser asks.
  useEffect(() => saveBeforeLeaving(() => trimmed === name), [trimmed, name])

  async function submit() {
    if (state === 'saving' || !isValid) return
    if (trimmed === name) return close()
    setState('saving')
    try {
      await save(trimmed)
      close()
    } catch {
      setState('failed')
    }
  }

  return (
    <GridPopover
      anchor={place}
      label={translate('common.rename.label')}
      className="grid-view-rename"
      onClose={close}
    >
      <TextField
        label={translate('common.rename.label')}
        hideLabel
        value={text}
        maxLength={LONGEST_NAME + 1}
        aria-invalid={!isValid || state === 'failed'}
        error={state === 'failed' ? translate('common.operation.failed.label') : undefined}
        onFocus={event => event.target.select()}
        onChange={event => setText(event.target.value)}
        onKeyDown={event => {
          if (event.key === 'Enter') void submit()
        }}
      />
      <Button data-style="primary" disabled={!isValid || state === 'saving'} onClick={() => void submit()}>
        {translate('common.save.label')}
      </Button>
    </GridPopover>
  )
}
