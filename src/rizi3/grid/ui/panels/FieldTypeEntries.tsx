import { MenuEntry } from '../../../ui/menu/MenuEntry.tsx'
import { MenuGroup } from '../../../ui/menu/MenuGroup.tsx'
import { creatableFieldTypes, t } from '../../core/index.ts'
import { FieldIcon } from './FieldIcon.tsx'

interface FieldTypeEntriesProps {
  title?: string
  /** Left out, such as the type that a field has already. */
  exclude?: string
  onPick(uidt: string): void
}

/** The types that people can give a column, as entries of a menu. */
export function FieldTypeEntries({ title, exclude, onPick }: FieldTypeEntriesProps) {
  return (
    <MenuGroup label={title}>
      {creatableFieldTypes()
        .filter(({ uidt }) => uidt !== exclude)
        .map(({ uidt, labelKey }) => (
          <MenuEntry key={uidt} onClick={() => onPick(uidt)}>
            <FieldIcon uidt={uidt} />
            {t(labelKey)}
          </MenuEntry>
        ))}
    </MenuGroup>
  )
}
