import { CODE } from '../model/contract.ts'
import type { GridView } from '../model/view.ts'
import type { ViewDraftsOptions } from './draftContext.ts'
import { seedConfig } from './runOperation.ts'
import { isViewName } from './validateViewIntent.ts'
import type { ViewManagement } from './viewCatalog.ts'
import { ViewCommandError } from './viewErrors.ts'

export type ManageView = (command: ViewManagement, options?: { opId?: string }) => Promise<GridView | null>

/**
 * Sends commands for a table's views at once, where nothing is kept for later. Gives the view that the server made or
 * renamed. Repeat an unclear command with its `opId`: the server does it once.
 */
export function createManageView(options: ViewDraftsOptions & { now(): number }): ManageView {
  const { session, clientId, sendManagement } = options
  const { tableId, persistence, views } = session

  return async (command, { opId = options.newId() } = {}) => {
    const serverTableId = options.wireTableId?.()
    if (!options.isActive() || !options.isOnline() || !sendManagement || !serverTableId) {
      throw new ViewCommandError('offline')
    }
    if ('name' in command && !isViewName(command.name)) throw new ViewCommandError('invalidName')
    const meta = await persistence.meta.get(tableId)
    const known = 'viewId' in command && meta?.views.find(view => view.viewId === command.viewId)
    if ('viewId' in command && !known) throw new ViewCommandError('missing')
    const isDefault = known && (known.isDefault || known.viewId === meta?.defaultViewId)
    if (command.kind === 'delete' && isDefault) throw new ViewCommandError('defaultView')
    // The server copies what it has.
    if (command.kind === 'duplicate' && !(await views.barrier(command.viewId))) {
      throw new ViewCommandError('unsaved')
    }

    const isSourceHeld = command.kind === 'duplicate' || command.kind === 'delete'
    const release = isSourceHeld ? views.holdSends(command.viewId) : () => {}
    try {
      if (isSourceHeld) await views.waitForViewSends(command.viewId)
      const sent = { ...command, opId, clientId, createdAt: options.now() }
      const { code, data } = await sendManagement(sent, serverTableId)
      if (code !== CODE.ok) throw new ViewCommandError('failed', code)
      const renamed = command.kind === 'rename' && known ? { ...known, name: command.name } : null
      const view = (data as GridView | null | undefined) ?? renamed
      const isNew = command.kind === 'create' || command.kind === 'duplicate'
      if (isNew && !view?.viewId) throw new ViewCommandError('uncertain')
      await views.confirmed(command, view)
      if (view) await seedConfig(options, command, view.viewId)
      return view
    } finally {
      release()
    }
  }
}
