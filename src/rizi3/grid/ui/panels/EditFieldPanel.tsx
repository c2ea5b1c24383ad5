import { ArrowLeft, ArrowRight, RefreshCcw, Trash2, Users } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Select } from '../../../ui/controls/Select.tsx'
import { Separator } from '../../../ui/controls/Separator.tsx'
import { TextField } from '../../../ui/controls/TextField.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { Menu } from '../../../ui/menu/Menu.tsx'
import { MenuContent } from '../../../ui/menu/MenuContent.tsx'
import { MenuEntry } from '../../../ui/menu/MenuEntry.tsx'
import { MenuItemCheck } from '../../../ui/menu/MenuItemCheck.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { type FieldChanges, initialFieldConfig, specOf, t } from '../../core/index.ts'
import { toFloatingAnchor } from '../popovers/popoverAnchor.ts'
import type { FieldEditRequest } from '../runtimeHooks.ts'
import { saveBeforeLeaving } from '../saveBeforeLeaving.ts'
import { FieldTypeEntries } from './FieldTypeEntries.tsx'
import panelStyles from './panels.css?inline'

addStyles(panelStyles)

/** The menu of a column. Its name and settings are saved however it closes. */
export function EditFieldPanel(props: FieldEditRequest & { onClose(): void }) {
  const { anchor, field, siblings, changeTypeBlocked, onSubmit, onDelete, onInsertField, onClose } = props
  const translate = useTranslate()
  const { config } = specOf(field.uidt)
  const [name, setName] = useState(field.name)
  const [settings, setSettings] = useState(() => ({ ...initialFieldConfig(config), ...field.colConfig }))
  const saved = useRef({ name, settings })
  const isDuplicate = siblings.some(sibling => sibling.name === name.trim())
  const isDeleted = useRef(false)

  const commit = useRef(() => true)
  commit.current = () => {
    const before = saved.current
    const isRenamed = name.trim() && name.trim() !== before.name && !isDuplicate
    const isChanged = JSON.stringify(settings) !== JSON.stringify(before.settings)
    const changes: FieldChanges = {
      ...(isRenamed && { name: name.trim() }),
      ...(isChanged && { colConfig: settings }),
    }
    if (isDeleted.current || !Object.keys(changes).length) return true
    saved.current = { name: changes.name ?? before.name, settings }
    onSubmit(changes)
    return true
  }
  useEffect(() => saveBeforeLeaving(() => commit.current()), [])

  const insert = (position: 'left' | 'right') => (
    <Menu
      trigger={
        <MenuEntry>
          <Icon icon={position === 'left' ? ArrowLeft : ArrowRight} />
          {translate(`memo.database.field.insert${position}`)}
        </MenuEntry>
      }
    >
      <MenuContent>
        <FieldTypeEntries
          title={translate('memo.database.field.selecttype')}
          onPick={uidt => {
            commit.current()
            onInsertField?.(position, uidt)
          }}
        />
      </MenuContent>
    </Menu>
  )

  return (
    <Menu open anchor={toFloatingAnchor(anchor)} onOpenChange={isOpen => isOpen || onClose()}>
      <MenuContent className="grid-field-menu">
        <TextField
          label={translate('memo.database.field.name.placeholder')}
          hideLabel
          placeholder={translate('memo.database.field.name.placeholder')}
          value={name}
          error={isDuplicate ? translate('memo.database.field.name.duplicated') : undefined}
          // What is typed first is the new name.
          onFocus={event => event.target.select()}
          onChange={event => setName(event.target.value)}
          onKeyDown={event => {
            if (event.key === 'Enter') onClose()
          }}
        />
        {!changeTypeBlocked && (
          <Menu
            trigger={
              <MenuEntry>
                <Icon icon={RefreshCcw} />
                {translate('memo.database.field.changetype')}
              </MenuEntry>
            }
          >
            <MenuContent>
              <FieldTypeEntries
                title={translate('memo.database.field.type.changewarning')}
                exclude={field.uidt}
                onPick={uidt => {
                  commit.current()
                  onSubmit({ uidt } as FieldChanges)
                }}
              />
            </MenuContent>
          </Menu>
        )}
        {config.map(({ key, kind, labelKey, options = [] }) => {
          const set = (value: unknown) => setSettings({ ...settings, [key]: value })
          if (kind === 'boolean') {
            const isOn = settings[key] === true
            return (
              <MenuItemCheck key={key} checked={isOn} preventClose onClick={() => set(!isOn)}>
                <Icon icon={Users} />
                {t(labelKey)}
              </MenuItemCheck>
            )
          }
          if (kind !== 'enum') return null
          return (
            <Select
              key={key}
              label={t(labelKey)}
              value={String(settings[key])}
              onChange={event => set(event.target.value)}
            >
              {options.map(option => (
                <option key={option.value} value={option.value}>
                  {t(option.labelKey)}
                </option>
              ))}
            </Select>
          )
        })}
        {onInsertField && (
          <>
            <Separator orientation="horizontal" />
            {!field.isPrimary && insert('left')}
            {insert('right')}
          </>
        )}
        {onDelete && (
          <>
            <Separator orientation="horizontal" />
            <MenuEntry
              className="is-destructive"
              onClick={() => {
                isDeleted.current = true
                onDelete()
              }}
            >
              <Icon icon={Trash2} />
              {translate('common.delete.label')}
            </MenuEntry>
          </>
        )}
      </MenuContent>
    </Menu>
  )
}
