import { openLink } from '../../editing/links/openLink.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { getHostProps } from '../../shell/config/hostConfiguration.ts'
import { translate } from '../../shell/i18n.ts'
import { getContacts, requestContacts, subscribeContacts } from '../../shell/services/contacts.ts'
import { showHostToast, ToastType } from '../../shell/services/hostToast.ts'
import { requestServer } from '../../shell/services/requestServer.ts'
import {
  configureGrid,
  describeGridSchema,
  ensureFieldRefs,
  type GridRuntime,
  getGridCacheKey,
  handleGridMock,
  isGridMockPath,
  readRowInitMode,
} from '../core/index.ts'
import { createAttachmentField } from '../ui/attachments/attachmentField.ts'
import { createPersonField } from '../ui/cells/personField.ts'
import { showPersonCard } from '../ui/cells/showPersonCard.tsx'
import { mountedTableContent } from '../ui/content/mountedTables.ts'
import { webPanels } from '../ui/panels/webPanels.tsx'
import { hostAttachmentServices } from './attachmentServices.ts'
import { bindTable } from './bindTable.ts'
import { isTableSuspended, subscribeLifecycle } from './block/lifecycleSuspension.ts'
import { createPublicGridRealtime } from './createPublicRealtime.ts'
import { createRealtime } from './createRealtime.ts'
import { createDemoAttachmentServices } from './demoAttachmentServices.ts'
import { GRID_IN_EVENTS, GRID_OUT_EVENTS } from './gridCommands.ts'
import { dispatchInboundGridCommand, emitGridEvent, onGridCommand } from './gridEvents.ts'
import { installGridSim } from './gridSim.ts'
import { isGridMockMode, isNativeHostMode } from './hostMode.ts'
import { MOCK_CONTACTS } from './mockContacts.ts'
import { emitQueueChanged, readExternalQueue } from './offlineQueue.ts'
import { recoverySessionKey } from './offlineScope.ts'
import { hostPanels } from './panels/hostPanels.ts'
import { openHostViewMenu } from './panels/viewMenu.ts'
import { saveExportFile } from './saveExportFile.ts'
import { createTableRecoverySource, registerRecoveryEdit } from './tableRecoverySource.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost {
    'editor.record.focus': Record<string, never>
    'editor.record.blur': Record<string, never>
  }
}

let isRegistered = false

/** A guest reads a public memo: nothing of it is kept under an account. The page may show another one later. */
const isPublic = () => getHostProps()?.publicReadOnly === true

/** Connects the grid to the page's host, once per page. Whoever shows a table calls it first. */
export function registerGridRuntime(): void {
  if (isRegistered) return
  isRegistered = true
  for (const name of new Set(Object.values(GRID_IN_EVENTS))) {
    hostBus.on(name, payload => dispatchInboundGridCommand(name, payload))
  }
  onGridCommand(GRID_IN_EVENTS.schema, payload => {
    // Our own answer, on a bus where everybody hears it.
    if (!('fieldTypes' in payload)) emitGridEvent(GRID_OUT_EVENTS.schema, { ...describeGridSchema() })
  })
  installGridSim()
  // The host may not have had any yet when a table asked for them.
  subscribeContacts(() => void ensureFieldRefs('USER').catch(() => {}))
  const isNative = isNativeHostMode()
  configureGrid({
    request,
    createRealtime: (...parameters) =>
      (isPublic() ? createPublicGridRealtime : createRealtime)(...parameters),
    bindTable,
    openLink,
    onError,
    onFieldRemoved,
    get recoverySessionKey() {
      return recoverySessionKey()
    },
    createRecoverySource: createTableRecoverySource,
    isTableSuspended,
    subscribeLifecycle,
    registerRecoveryEdit,
    onQueueChange: emitQueueChanged,
    readExternalQueue,
    t: translate,
    get cacheKey() {
      return isPublic() ? '' : getGridCacheKey()
    },
    get currentUserId() {
      return getHostProps()?.userId ?? ''
    },
    rowInitialization: localId => readRowInitMode(getGridCacheKey(), localId),
    saveFile: saveExportFile,
    mountedTableContent,
    fields: {
      USER: createPersonField({ load: loadContacts, hover: isNative ? undefined : showPersonCard }),
      ATTACHMENT: createAttachmentField(
        isGridMockMode() ? createDemoAttachmentServices() : hostAttachmentServices,
      ),
    },
    rowDragEnabled: !isNative,
    viewManagement: !isNative,
    panels: isNative ? hostPanels : webPanels,
    ...(isNative && { openViewMenu: openHostViewMenu }),
    onEditingChange: isEditing => hostBus.emit(isEditing ? 'editor.record.focus' : 'editor.record.blur', {}),
  })
}

const request: NonNullable<GridRuntime['request']> = async ({ url, method, data, databaseTableId }) => {
  if (isGridMockMode() && isGridMockPath(url)) return handleGridMock(url, Object(data))
  const answer = await requestServer({ url, method: method as 'GET' | 'POST', data, databaseTableId })
  // The grid takes any answer for the server's own, and some for final.
  if (answer.code === -1) throw new Error(answer.msg || 'The server was not reached')
  return answer
}

const onError: NonNullable<GridRuntime['onError']> = ({ kind, step = '', message, detail = '' }) => {
  console.warn('[grid]', kind, step, message, detail)
  showHostToast(message, ToastType.ERROR)
}

const onFieldRemoved: NonNullable<GridRuntime['onFieldRemoved']> = ({ name, droppedWrites }) => {
  if (droppedWrites <= 0) return
  showHostToast(translate('memo.database.field.removed.toast', { name, count: droppedWrites }))
}

async function loadContacts() {
  if (isGridMockMode()) return MOCK_CONTACTS
  if (!getContacts().length) await requestContacts()
  // Kept, an empty list would leave everybody unknown until the page is loaded again.
  if (!getContacts().length) throw new Error('The host gave no contacts')
  return getContacts().map(({ id, label, avatar }) => ({ id, name: label, avatarUrl: avatar || undefined }))
}
