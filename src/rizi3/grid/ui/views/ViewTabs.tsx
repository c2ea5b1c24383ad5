import {
  ArrowLeft,
  ArrowRight,
  ChevronDown,
  CircleAlert,
  Copy,
  Ellipsis,
  Pencil,
  Plus,
  RotateCw,
  Table2,
  Trash2,
} from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { Button } from '../../../ui/controls/Button.tsx'
import { IconButton } from '../../../ui/controls/IconButton.tsx'
import { Separator } from '../../../ui/controls/Separator.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { Menu } from '../../../ui/menu/Menu.tsx'
import { MenuContent } from '../../../ui/menu/MenuContent.tsx'
import { MenuEntry } from '../../../ui/menu/MenuEntry.tsx'
import { MenuItemRadio } from '../../../ui/menu/MenuItemCheck.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import { reportError, t, type ViewEntry, type ViewIntent } from '../../core/index.ts'
import type { TableView } from '../surface/tableView.ts'
import { viewKey } from '../surface/viewPreferences.ts'
import { fitViewTabs } from './fitViewTabs.ts'
import { ViewDeleteConfirm } from './ViewDeleteConfirm.tsx'
import { ViewRenamePopover } from './ViewRenamePopover.tsx'
import tabStyles from './views.css?inline'

addStyles(tabStyles, 'blocks')

interface ViewTabsProps {
  view: TableView
  entries: readonly ViewEntry[]
  shown: ViewEntry | undefined
  select: TableView['select']
  readonly: boolean
}

/** A strip of tabs without room for one and its tools becomes a single button. */
const NARROW = 200

/** The views of a table. What doesn't fit moves into a list. */
export function ViewTabs({ view, entries, shown, select, readonly }: ViewTabsProps) {
  const translate = useTranslate()
  const strip = useRef<HTMLElement>(null)
  const [fitting, setFitting] = useState<{ ids: readonly string[]; overflow: boolean; isNarrow: boolean }>()
  const [dialog, setDialog] = useState<{ kind: 'rename' | 'delete'; entry: ViewEntry }>()
  const isAdding = useRef(false)
  const [dragged, setDragged] = useState<ViewEntry | null>(null)
  const activeKey = shown && viewKey(shown.target)
  const keys = entries.map(entry => viewKey(entry.target))
  const measured = [...keys, ...entries.map(entry => entry.name), activeKey].join('\n')

  // biome-ignore lint/correctness/useExhaustiveDependencies: `measured` stands for everything that changes the widths
  useLayoutEffect(() => {
    const element = strip.current!
    const measure = () => {
      const tabs = [...element.querySelectorAll<HTMLElement>('[data-tab-measure]')]
      const widths = tabs.map(tab => tab.offsetWidth)
      const width = element.clientWidth
      // Beside the list of what doesn't fit, there is still room for "+".
      const [overflow, extra] = readonly ? [36, 0] : [70, 32]
      const fits = fitViewTabs(keys, activeKey ?? '', widths, width, overflow, extra)
      setFitting({ ...fits, isNarrow: width < NARROW })
    }
    const sizes = new ResizeObserver(measure)
    sizes.observe(element)
    measure()
    return () => sizes.disconnect()
  }, [measured, readonly])

  async function run(intent: ViewIntent, selects = false) {
    try {
      const managed = view.manage(intent)
      await (selects ? select(managed) : managed)
    } catch (error) {
      const message = t('common.operation.failed.label')
      reportError({ kind: 'saveFailed', step: `view/${intent.kind}`, message, detail: error })
      throw error
    }
  }

  function freeName(): string {
    const names = new Set(entries.map(entry => entry.name))
    let index = 1
    while (names.has(translate('memo.database.view.name.default', { index }))) index++
    return translate('memo.database.view.name.default', { index })
  }

  const choose = ({ target }: ViewEntry) =>
    void select(target).catch(error => {
      const message = t('memo.database.load.failed')
      reportError({ kind: 'loadFailed', step: 'view/detail', message, detail: error })
    })
  async function add() {
    if (isAdding.current) return
    isAdding.current = true
    await run({ kind: 'create', name: freeName() }, true).catch(() => {})
    isAdding.current = false
  }

  function move(entry: ViewEntry, place: number) {
    const others = entries.filter(each => each !== entry)
    const targets = others.toSpliced(place, 0, entry).map(({ target }) => target)
    void run({ kind: 'reorder', targets }).catch(() => {})
  }

  const unsaved = translate('memo.database.view.unsaved')
  const iconOf = ({ isRefused }: ViewEntry) => (
    <Icon icon={isRefused ? CircleAlert : Table2} size={16} data-unsaved={isRefused} />
  )
  const actionsOn = (entry: ViewEntry) => (
    <>
      {entry.isRefused && (
        <MenuEntry onClick={() => void view.retry(entry.target)}>
          <Icon icon={RotateCw} />
          {translate('memo.database.retry')}
        </MenuEntry>
      )}
      <MenuEntry onClick={() => setDialog({ kind: 'rename', entry })}>
        <Icon icon={Pencil} />
        {translate('common.rename.label')}
      </MenuEntry>
      <MenuEntry
        disabled={!entry.canDuplicate}
        onClick={() =>
          void run({ kind: 'duplicate', source: entry.target, name: freeName() }, true).catch(() => {})
        }
      >
        <Icon icon={Copy} />
        {translate('memo.database.view.duplicate')}
      </MenuEntry>
      {([-1, 1] as const).map(step => {
        const place = entries.indexOf(entry) + step
        if (!entries[place]) return null
        return (
          <MenuEntry key={step} onClick={() => move(entry, place)}>
            <Icon icon={step < 0 ? ArrowLeft : ArrowRight} />
            {translate(step < 0 ? 'memo.database.view.moveleft' : 'memo.database.view.moveright')}
          </MenuEntry>
        )
      })}
      {!entry.isDefault && (
        <>
          <Separator orientation="horizontal" />
          <MenuEntry className="is-destructive" onClick={() => setDialog({ kind: 'delete', entry })}>
            <Icon icon={Trash2} />
            {translate('common.delete.label')}
          </MenuEntry>
        </>
      )}
    </>
  )
  const choices = entries.map(entry => (
    <MenuItemRadio
      key={viewKey(entry.target)}
      checked={viewKey(entry.target) === activeKey}
      onClick={() => choose(entry)}
    >
      {entry.name}
      {entry.isRefused && iconOf(entry)}
    </MenuItemRadio>
  ))
  const dialogs = (
    <>
      {dialog?.kind === 'rename' && (
        <ViewRenamePopover
          name={dialog.entry.name}
          anchor={strip}
          save={name => run({ kind: 'rename', target: dialog.entry.target, name })}
          close={() => setDialog(undefined)}
        />
      )}
      {dialog?.kind === 'delete' && (
        <ViewDeleteConfirm
          name={dialog.entry.name}
          remove={() => run({ kind: 'delete', target: dialog.entry.target })}
          close={() => setDialog(undefined)}
        />
      )}
    </>
  )

  if (fitting?.isNarrow) {
    return (
      <nav ref={strip} className="grid-views" aria-label={translate('memo.database.view.list')}>
        {shown && (
          <Menu
            trigger={
              <Button data-size="small" data-style="ghost" className="grid-view-choice">
                {iconOf(shown)}
                <span>{shown.name}</span>
                <Icon icon={ChevronDown} size={16} />
              </Button>
            }
          >
            <MenuContent>
              {choices}
              {!readonly && (
                <>
                  <Separator orientation="horizontal" />
                  <MenuEntry onClick={() => void add()}>
                    <Icon icon={Plus} />
                    {translate('memo.database.view.add')}
                  </MenuEntry>
                  {actionsOn(shown)}
                </>
              )}
            </MenuContent>
          </Menu>
        )}
        {dialogs}
      </nav>
    )
  }
  const isShown = (entry: ViewEntry) => !fitting || fitting.ids.includes(viewKey(entry.target))
  return (
    <nav ref={strip} className="grid-views" aria-label={translate('memo.database.view.list')}>
      {entries.map((entry, place) => {
        const isActive = viewKey(entry.target) === activeKey
        return (
          // biome-ignore lint/a11y/noStaticElementInteractions: dragging is a short way for the mouse
          <span
            key={viewKey(entry.target)}
            className="grid-view-tab"
            data-tab-measure=""
            data-active={isActive}
            data-hidden={!isShown(entry)}
            data-dragging={entry === dragged}
            draggable={!readonly}
            onDragStart={event => {
              // The block around it cancels other drags.
              event.stopPropagation()
              setDragged(entry)
            }}
            onDragEnd={() => setDragged(null)}
            onDragOver={event => dragged && event.preventDefault()}
            onDrop={event => {
              if (!dragged) return
              event.preventDefault()
              if (dragged !== entry) move(dragged, place)
              setDragged(null)
            }}
          >
            <button
              type="button"
              title={entry.isRefused ? `${entry.name}: ${unsaved}` : entry.name}
              aria-current={isActive ? 'page' : undefined}
              onClick={() => choose(entry)}
            >
              {iconOf(entry)}
              {entry.name}
            </button>
            {isActive && !readonly && (
              <Menu
                trigger={
                  <IconButton
                    icon={Ellipsis}
                    data-size="small"
                    label={translate('memo.database.view.options', { name: entry.name })}
                    showTooltip={false}
                  />
                }
              >
                <MenuContent>{actionsOn(entry)}</MenuContent>
              </Menu>
            )}
          </span>
        )
      })}
      {fitting?.overflow && (
        <Menu
          trigger={
            <IconButton icon={ChevronDown} data-size="small" label={translate('memo.database.view.list')} />
          }
        >
          <MenuContent>{choices}</MenuContent>
        </Menu>
      )}
      {!readonly && entries.length > 0 && (
        <IconButton
          icon={Plus}
          data-size="small"
          label={translate('memo.database.view.add')}
          // A double click wants one view.
          onClick={event => event.detail < 2 && void add()}
        />
      )}
      {dialogs}
    </nav>
  )
}
