import { PanelRight, Trash2 } from 'lucide-react'
import { Icon } from '../../../ui/Icon.tsx'
import { Menu } from '../../../ui/menu/Menu.tsx'
import { MenuContent } from '../../../ui/menu/MenuContent.tsx'
import { MenuEntry } from '../../../ui/menu/MenuEntry.tsx'
import { t } from '../../core/index.ts'
import { openAttachmentPanel } from '../attachments/openAttachmentPanel.tsx'
import { mountPanel } from '../popovers/mountPanel.ts'
import { toFloatingAnchor } from '../popovers/popoverAnchor.ts'
import { FilterPanel } from '../queries/FilterPanel.tsx'
import { GroupPanel } from '../queries/GroupPanel.tsx'
import { SortPanel } from '../queries/SortPanel.tsx'
import type { GridPanels } from '../runtimeHooks.ts'
import { AddFieldPanel } from './AddFieldPanel.tsx'
import { EditFieldPanel } from './EditFieldPanel.tsx'
import { RowDetailPanel } from './RowDetailPanel.tsx'

/** The panels that the page draws itself, outside the native app. */
export const webPanels: GridPanels = {
  chipStyleFilter: true,
  // The canvas itself asks for all others, beside their cell.
  valueInputKinds: ['attachment'],
  valueInput: request => (request.kind === 'attachment' ? openAttachmentPanel(request) : undefined),
  addField: request => mountPanel(close => <AddFieldPanel {...request} onClose={close} />),
  fieldEdit: request => mountPanel(close => <EditFieldPanel {...request} onClose={close} />),
  rowDetail: request => mountPanel(close => <RowDetailPanel {...request} onClose={close} />),
  filter: request => mountPanel(close => <FilterPanel {...request} onClose={close} />),
  sort: request => mountPanel(close => <SortPanel {...request} onClose={close} />),
  group: request => mountPanel(close => <GroupPanel {...request} onClose={close} />),
  rowMenu: ({ anchor, count, onDelete, onOpenDetail }) =>
    mountPanel(close => (
      <Menu open anchor={toFloatingAnchor(anchor)} onOpenChange={isOpen => isOpen || close()}>
        <MenuContent>
          {onOpenDetail && (
            <MenuEntry onClick={onOpenDetail}>
              <Icon icon={PanelRight} />
              {t('memo.database.row.detail')}
            </MenuEntry>
          )}
          <MenuEntry className="is-destructive" onClick={onDelete}>
            <Icon icon={Trash2} />
            {count > 1 ? t('memo.database.delete.rows', { count }) : t('memo.database.delete.row')}
          </MenuEntry>
        </MenuContent>
      </Menu>
    )),
}
