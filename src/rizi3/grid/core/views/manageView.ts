import type { GridView } from '../model/view.ts'
import type { ViewIntent, ViewTarget } from '../model/viewIntent.ts'
import type { ViewDraftsOptions } from './draftContext.ts'
import { commandOf } from './runOperation.ts'
import { isViewName } from './validateViewIntent.ts'
import type { ViewManagement } from './viewCatalog.ts'
import { answeredView, carryOut, refusalOf, viewOf } from './viewCommands.ts'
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
    const refusal = refusalOf(command, meta)
    if (refusal) throw new ViewCommandError(refusal)
    // The server copies what it has.
    if (command.kind === 'duplicate' && !(await views.barrier(command.viewId))) {
      throw new ViewCommandError('unsaved')
    }
    return carryOut(options, command, async () => {
      const sent = { ...command, opId, clientId, createdAt: options.now() }
      return answeredView(command, viewOf(command, meta), await sendManagement(sent, serverTableId))
    })
  }
}

/** Has the server do at once what an intent asks for; gives the view that it was done to. */
export async function manageNow(manageView: ManageView, intent: ViewIntent): Promise<ViewTarget> {
  const target = 'target' in intent ? intent.target : 'targets' in intent ? intent.targets[0] : { viewId: '' }
  const view = await manageView(
    await commandOf({ workspace: { resolve: async each => each } }, { intent, target }),
  )
  return view ? { viewId: view.viewId } : target
}
