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
import {
  beginsWith,
  type ChoiceKey,
  findByName,
  leavesCell,
  PickerSearch,
  usePickerSearch,
} from './PickerSearch.tsx'
import pickerStyles from './picker.css?inline'

addStyles(pickerStyles)

interface SelectInputProps {
  options: readonly GridOption[]
  /** The chosen options' ids. */
  value: readonly string[]
  multiple: boolean
  /** What is searched from the start. */
  typed?: string
  onChange(value: string[]): void
  onDone(key?: ChoiceKey): void
  /** Given when the options may be renamed, recoloured, moved and deleted. */
  onOptionsChange?(options: GridOption[]): void
  /** Given when new ones may be made. Gives the new option's id before the next key, and none where it can't be made. */
  onCreateOption?(name: string): Promise<string | undefined>
}

/** Chooses among a field's options, and manages them. */
export function SelectInput(props: SelectInputProps) {
  const { options, value, multiple, typed, onChange, onDone, onOptionsChange, onCreateOption } = props
  const translate = useTranslate()
  const search = usePickerSearch(typed)
  const [menu, setMenu] = useState<{ optionId: string; button: HTMLElement } | null>(null)
  const [dragged, setDragged] = useState<string | null>(null)
  /** Where it would be dropped. */
  const [dropTarget, setDropTarget] = useState<string | null>(null)
  const chosen = useRef(value)
  chosen.current = value

  const name = search.text.trim()
  const found = findByName(options, name)
  const mayCreate = onCreateOption !== undefined && name !== '' && found[0]?.name !== name
  /** What can be chosen, from top to bottom. */
  const rows: (GridOption | 'new')[] = [...found]
  // Who types "Male" doesn't mean "Female".
  if (mayCreate) rows.splice(found[0] && beginsWith(found[0], name) ? found.length : 0, 0, 'new')
  const current = Math.min(search.row, rows.length - 1)

  function choose(optionId: string) {
    const isChosen = chosen.current.includes(optionId)
    const others = multiple ? chosen.current.filter(id => id !== optionId) : []
    // The next choice may come before this one is shown.
    chosen.current = isChosen ? others : [...others, optionId]
    onChange([...chosen.current])
  }

  function toggle(optionId: string) {
    choose(optionId)
    search.searchFor('')
    if (!multiple) onDone()
  }

  async function create(key?: ChoiceKey) {
    const optionId = await onCreateOption!(name)
    if (!optionId) return
    choose(optionId)
    search.searchFor('')
    if (!multiple || leavesCell(key)) onDone(key)
  }

  function onChoose(key: ChoiceKey) {
    const option = rows[current]
    if (option === 'new') return void create(key)
    // Whoever names what a cell has already wants it to stay.
    const isKept = option && value.includes(option.optionId) && (!multiple || leavesCell(key))
    if (option && !isKept) choose(option.optionId)
    search.searchFor('')
    if (!option || !multiple || leavesCell(key)) onDone(key)
  }

  function endDrag() {
    setDragged(null)
    setDropTarget(null)
    // The drag has focused the option's button, which Enter would press.
    search.searchFor(search.text)
  }

  function drop(target: string) {
    const moved = options.find(option => option.optionId === dragged)
    endDrag()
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
          rowCount={rows.length}
          value={value}
          multiple={multiple}
          onChange={onChange}
          onChoose={onChoose}
        />
      </div>
      <div className="grid-picker-body">
        {onCreateOption && <p>{translate('memo.database.option.createorselect')}</p>}
        {rows.map((option, row) =>
          option === 'new' ? (
            <div key="new" className="grid-picker-row" data-active={row === current}>
              <button type="button" onClick={() => void create()}>
                {translate('memo.database.option.create')}
                <OptionTag name={name} color={nextOptionColor(options.length)} />
              </button>
            </div>
          ) : (
            // biome-ignore lint/a11y/noStaticElementInteractions: dragging is a short way for the mouse
            <div
              key={option.optionId}
              className="grid-picker-row"
              data-active={row === current}
              data-dragging={option.optionId === dragged}
              data-drop-target={option.optionId === dropTarget}
              draggable={onOptionsChange !== undefined}
              onDragStart={() => setDragged(option.optionId)}
              onDragEnd={endDrag}
              onDragOver={event => {
                if (!dragged) return
                event.preventDefault()
                setDropTarget(option.optionId)
              }}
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
                  // The search keeps the focus, and gets it back from the menu.
                  onMouseDown={event => event.preventDefault()}
                  onClick={event => setMenu({ optionId: option.optionId, button: event.currentTarget })}
                />
              )}
            </div>
          ),
        )}
        {!rows.length && !onCreateOption && <p>{translate('common.empty.label')}</p>}
      </div>
      {menu && opened && (
        <OptionMenu
          key={menu.optionId}
          anchor={elementAnchor(menu.button)}
          option={opened}
          names={options.filter(each => each !== opened).map(each => each.name)}
          onChange={changes =>
            onOptionsChange!(options.map(each => (each === opened ? { ...each, ...changes } : each)))
          }
          // The cells keep it, so that one undo brings it back to them.
          onDelete={() => onOptionsChange!(options.filter(each => each !== opened))}
          onClose={() => setMenu(null)}
        />
      )}
    </div>
  )
}
