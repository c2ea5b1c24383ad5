import { Check, GripVertical, MoreHorizontal } from 'lucide-react'
import { useRef, useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { IconButton } from '../../../ui/controls/IconButton.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import type { GridOption } from '../../core/index.ts'
import { nextOptionColor } from '../cells/optionColors.ts'
import { elementAnchor } from '../popovers/popoverAnchor.ts'
import { OptionMenu } from './OptionMenu.tsx'
import { OptionTag } from './OptionTag.tsx'
import { PickerSearch, usePickerSearch } from './PickerSearch.tsx'
import pickerStyles from './picker.css?inline'

addStyles(pickerStyles)

interface SelectInputProps {
  options: readonly GridOption[]
  /** The chosen options' ids. */
  value: readonly string[]
  multiple: boolean
  onChange(value: string[]): void
  onDone(): void
  /** Given when the options may be renamed, recoloured, moved and deleted. */
  onOptionsChange?(options: GridOption[]): void
  /** Given when new ones may be made; resolves with the new option's id. */
  onCreateOption?(name: string): Promise<string | undefined>
}

/** Chooses among a field's options, and manages them. */
export function SelectInput(props: SelectInputProps) {
  const { options, value, multiple, onChange, onDone, onOptionsChange, onCreateOption } = props
  const translate = useTranslate()
  const search = usePickerSearch()
  const [isCreating, setIsCreating] = useState(false)
  const [menu, setMenu] = useState<{ optionId: string; button: HTMLElement } | null>(null)
  const [dragged, setDragged] = useState<string | null>(null)
  const chosen = useRef(value)
  chosen.current = value

  const name = search.text.trim()
  const shown = options.filter(option => option.name.toLowerCase().includes(name.toLowerCase()))
  const mayCreate =
    onCreateOption !== undefined && name !== '' && !options.some(option => option.name === name)
  const rows = shown.length + (mayCreate ? 1 : 0)
  const current = Math.min(search.row, rows - 1)

  function choose(optionId: string) {
    const isChosen = chosen.current.includes(optionId)
    const others = multiple ? chosen.current.filter(id => id !== optionId) : []
    onChange(isChosen ? others : [...others, optionId])
    search.searchFor('')
  }

  function toggle(optionId: string) {
    choose(optionId)
    if (!multiple) onDone()
  }

  async function create() {
    if (isCreating) return
    setIsCreating(true)
    // Nobody waits for the storage: the next key belongs to the next cell.
    if (!multiple) onDone()
    try {
      const optionId = await onCreateOption!(name)
      if (optionId) choose(optionId)
    } catch {
      // Whoever stores the option has told.
    } finally {
      setIsCreating(false)
    }
  }

  const act = (row: number) => (row < shown.length ? toggle(shown[row].optionId) : void create())

  function onEnter() {
    const exact = name ? shown.findIndex(option => option.name === name) : -1
    if (exact >= 0) act(exact)
    else if (current >= 0) act(mayCreate && !current ? shown.length : current)
    else onDone()
  }

  function drop(target: string) {
    const moved = options.find(option => option.optionId === dragged)
    setDragged(null)
    if (!moved || target === dragged) return
    const place = options.findIndex(option => option.optionId === target)
    const others = options.filter(option => option !== moved)
    others.splice(place, 0, moved)
    onOptionsChange!(others)
  }

  const opened = menu && options.find(option => option.optionId === menu.optionId)
  return (
    <div className="grid-picker" data-menu-root="">
      <div className="grid-picker-head">
        {value.map(id => {
          const option = options.find(each => each.optionId === id)
          return option && <OptionTag key={id} {...option} onRemove={() => toggle(id)} />
        })}
        <PickerSearch
          search={search}
          label={translate('memo.database.option.search')}
          rowCount={rows}
          value={value}
          multiple={multiple}
          onChange={onChange}
          onEnter={onEnter}
        />
      </div>
      <div className="grid-picker-body">
        {onCreateOption && <p>{translate('memo.database.option.createorselect')}</p>}
        {shown.map((option, row) => (
          // biome-ignore lint/a11y/noStaticElementInteractions: dragging is a short way for the mouse
          <div
            key={option.optionId}
            className="grid-picker-row"
            data-active={row === current}
            data-dragging={option.optionId === dragged}
            draggable={onOptionsChange !== undefined}
            onDragStart={() => setDragged(option.optionId)}
            onDragEnd={() => setDragged(null)}
            onDragOver={event => dragged && event.preventDefault()}
            onDrop={() => drop(option.optionId)}
          >
            {onOptionsChange && <Icon icon={GripVertical} size={14} className="grid-picker-grip" />}
            <button
              type="button"
              aria-pressed={value.includes(option.optionId)}
              onClick={() => toggle(option.optionId)}
            >
              <OptionTag {...option} />
              {value.includes(option.optionId) && <Icon icon={Check} size={16} />}
            </button>
            {onOptionsChange && (
              <IconButton
                icon={MoreHorizontal}
                label={translate('common.more.label')}
                showTooltip={false}
                data-size="small"
                aria-expanded={menu?.optionId === option.optionId}
                onClick={event => setMenu({ optionId: option.optionId, button: event.currentTarget })}
              />
            )}
          </div>
        ))}
        {mayCreate && (
          <div className="grid-picker-row" data-active={current === shown.length}>
            <button type="button" disabled={isCreating} onClick={() => void create()}>
              {translate('memo.database.option.create')}
              <OptionTag name={name} color={nextOptionColor(options.length)} />
            </button>
          </div>
        )}
        {!rows && <p>{translate('common.empty.label')}</p>}
      </div>
      {menu && opened && (
        <OptionMenu
          key={menu.optionId}
          anchor={elementAnchor(menu.button)}
          option={opened}
          onChange={changes =>
            onOptionsChange!(options.map(each => (each === opened ? { ...each, ...changes } : each)))
          }
          onDelete={() => {
            onOptionsChange!(options.filter(each => each !== opened))
            if (value.includes(opened.optionId)) onChange(value.filter(id => id !== opened.optionId))
          }}
          onClose={() => setMenu(null)}
        />
      )}
    </div>
  )
}
