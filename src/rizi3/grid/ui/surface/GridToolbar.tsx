import { ArrowUpDown, ChevronDown, ListFilter, ListTree, Plus, Search, Table2, X } from 'lucide-react'
import {
  type MouseEvent,
  useCallback,
  useOptimistic,
  useRef,
  useState,
  useSyncExternalStore,
  useTransition,
} from 'react'
import { useTranslate } from '../../../shell/i18n.ts'
import { AvatarStack } from '../../../ui/controls/AvatarStack.tsx'
import { Button } from '../../../ui/controls/Button.tsx'
import { IconButton } from '../../../ui/controls/IconButton.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { addStyles } from '../../../ui/styleRoot.ts'
import {
  type GridSession,
  getPresence,
  getRuntime,
  resolveViewers,
  subscribeFieldRefs,
  subscribeViewers,
} from '../../core/index.ts'
import { listPersons } from '../cells/persons.ts'
import { isCoarsePointer } from '../tokens.ts'
import { ViewTabs } from '../views/ViewTabs.tsx'
import { ConditionChips } from './ConditionChips.tsx'
import toolbarStyles from './GridToolbar.css?inline'
import { openQueryPanel } from './openQueryPanel.ts'
import type { TableView } from './tableView.ts'
import { viewKey } from './viewPreferences.ts'

addStyles(toolbarStyles, 'blocks')

interface GridToolbarProps {
  session: GridSession
  view: TableView
  readonly: boolean
  onNewRow(): void
  focusTable?(): void
}

/** Everything above a table: its views, who else is here, and what narrows, orders and groups it. */
export function GridToolbar({ session, view, readonly, onNewRow, focusTable }: GridToolbarProps) {
  const translate = useTranslate()
  const { entries, shown: read, isRead } = useSyncExternalStore(view.subscribe, view.state)
  const [shown, mark] = useOptimistic(read)
  const [isSelecting, startSelecting] = useTransition()
  /** Marks a view at once. What is set for it can be changed when it has been read: until then, the former view is there. */
  const select: TableView['select'] = target =>
    new Promise((resolve, reject) => {
      startSelecting(async () => {
        const key = target instanceof Promise ? undefined : viewKey(target)
        mark(entries.find(entry => viewKey(entry.target) === key) ?? read)
        await view.select(target).then(resolve, reject)
      })
    })
  useSyncExternalStore(view.store.subscribe, view.store.snapshot)
  const { search = '' } = useSyncExternalStore(view.preferences.subscribe, view.preferences.get)
  const [isOpened, setIsOpened] = useState(false)
  const isSearching = isOpened || search !== ''
  const focusedBefore = useRef<HTMLElement | null>(null)
  const endSearch = () => {
    if (search) view.preferences.patch({ search: '' })
    setIsOpened(false)
    const before = focusedBefore.current
    // The press on "Search" closes a panel that was open, and its field is gone.
    if (before?.isConnected) before.focus({ preventScroll: true })
    else if (!isCoarsePointer()) focusTable?.()
  }
  const { filter = null, sorts = [], groups = [] } = view.store.getViewConfig() ?? {}
  const { currentUserId, openViewMenu } = getRuntime()
  const { tableId } = session
  // The same function each time: whoever subscribes anew asks the host for its contacts again while it has none.
  const subscribe = useCallback((changed: () => void) => subscribeViewers(tableId, changed), [tableId])
  useSyncExternalStore(subscribe, () => getPresence(tableId))
  useSyncExternalStore(subscribeFieldRefs, listPersons)
  const viewers = resolveViewers(session.tableId, currentUserId).map(({ avatarUrl, ...viewer }) => ({
    ...viewer,
    avatar: avatarUrl,
  }))
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps the focus where it is
    <div className="grid-toolbar" data-grid-chrome="" onMouseDown={keepFocusInTable}>
      <div className="grid-toolbar-row">
        {openViewMenu ? (
          <div className="grid-view-menu">
            <Button
              data-size="small"
              data-style="ghost"
              className="grid-view-choice"
              disabled={!shown}
              onClick={() =>
                openViewMenu({
                  session,
                  active: shown!.target,
                  canWrite: () => !readonly,
                  select,
                  onClosed: view.refresh,
                })
              }
            >
              <Icon icon={Table2} size={16} />
              <span>{shown?.name}</span>
              <Icon icon={ChevronDown} size={16} />
            </Button>
          </div>
        ) : (
          <ViewTabs view={view} entries={entries} shown={shown} select={select} readonly={readonly} />
        )}
        {viewers.length > 0 && <AvatarStack users={viewers} max={3} />}
        {!readonly && (
          <>
            <IconButton
              icon={ListFilter}
              label={translate('memo.database.filter')}
              data-on={filter !== null}
              disabled={isSelecting}
              onClick={event => openQueryPanel(view, session.tableId, 'filter', event.currentTarget)}
            />
            <IconButton
              icon={ArrowUpDown}
              label={translate('memo.database.sort')}
              data-on={sorts.length > 0}
              disabled={isSelecting}
              onClick={event => openQueryPanel(view, session.tableId, 'sorts', event.currentTarget)}
            />
            <IconButton
              icon={ListTree}
              label={translate('memo.database.group.title')}
              data-on={groups.length > 0}
              disabled={isSelecting}
              onClick={event => openQueryPanel(view, session.tableId, 'groups', event.currentTarget)}
            />
          </>
        )}
        {isSearching ? (
          <span className="grid-search">
            <Icon icon={Search} size={16} />
            <input
              // biome-ignore lint/a11y/noAutofocus: it replaces the button that was just pressed
              autoFocus={isOpened}
              aria-label={translate('common.search.label')}
              placeholder={translate('common.search.label')}
              value={search}
              onFocus={event => {
                focusedBefore.current = event.relatedTarget as HTMLElement | null
              }}
              onChange={event => view.preferences.patch({ search: event.target.value })}
              onKeyDown={event => {
                if (event.key !== 'Escape') return
                // The memo around a table would take the focus.
                event.preventDefault()
                endSearch()
              }}
            />
            <IconButton
              icon={X}
              data-size="small"
              label={translate('common.close.label')}
              showTooltip={false}
              onClick={endSearch}
            />
          </span>
        ) : (
          <IconButton
            icon={Search}
            label={translate('common.search.label')}
            onClick={() => setIsOpened(true)}
          />
        )}
        {!readonly && (
          <Button
            data-size="small"
            className="grid-toolbar-new"
            disabled={!isRead}
            onClick={() => {
              // The search would hide the new row.
              endSearch()
              onNewRow()
            }}
          >
            <Icon icon={Plus} size={16} />
            {translate('memo.database.add.row')}
          </Button>
        )}
      </div>
      <ConditionChips view={view} tableId={session.tableId} readonly={readonly || isSelecting} />
    </div>
  )
}

/**
 * A mouse leaves the focus in the table, where it returns from the panel that the button opens: the arrow keys go on there.
 * Under a finger it goes, and the phone's keyboard with it.
 */
function keepFocusInTable(event: MouseEvent) {
  const isButton = (event.target as Element).closest('.richkit-icon-button, .grid-chip')
  if (isButton && !isCoarsePointer()) event.preventDefault()
}
