import { useTranslate } from '../../../shell/i18n.ts'
import { Menu } from '../../../ui/menu/Menu.tsx'
import { MenuContent } from '../../../ui/menu/MenuContent.tsx'
import { toFloatingAnchor } from '../popovers/popoverAnchor.ts'
import type { AddFieldRequest } from '../runtimeHooks.ts'
import { FieldTypeEntries } from './FieldTypeEntries.tsx'

/** Adds a column of the chosen type. The table names it. */
export function AddFieldPanel({ anchor, onSubmit, onClose }: AddFieldRequest & { onClose(): void }) {
  const translate = useTranslate()
  return (
    <Menu open anchor={toFloatingAnchor(anchor)} onOpenChange={isOpen => isOpen || onClose()}>
      <MenuContent>
        <FieldTypeEntries
          title={translate('memo.database.field.selecttype')}
          onPick={uidt => onSubmit({ name: '', uidt })}
        />
      </MenuContent>
    </Menu>
  )
}
