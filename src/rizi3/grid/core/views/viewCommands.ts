import type { ServerAnswer } from '../flush/dispatchLedger.ts'
import { CODE } from '../model/contract.ts'
import type { GridTableMeta } from '../model/table.ts'
import type { GridView } from '../model/view.ts'
import { columnsOfTable, type ViewDraftsOptions } from './draftContext.ts'
import type { ViewManagement } from './viewCatalog.ts'
import { ViewCommandError } from './viewErrors.ts'
import { makesView } from './viewWork.ts'

type Context = Pick<ViewDraftsOptions, 'session'> & { now(): number }

/** The listed view that a command is about; none for a new view or an order of all. */
export function viewOf(
  command: ViewManagement,
  meta: Pick<GridTableMeta, 'views'> | undefined,
): GridView | undefined {
  return 'viewId' in command ? meta?.views.find(view => view.viewId === command.viewId) : undefined
}

/** Why the server would refuse a command, as far as this device knows. */
export function refusalOf(
  command: ViewManagement,
  meta: Pick<GridTableMeta, 'views' | 'defaultViewId'> | undefined,
): 'missing' | 'defaultView' | null {
  const view = viewOf(command, meta)
  if ('viewId' in command && !view) return 'missing'
  const isDefault = view?.isDefault || view?.viewId === meta?.defaultViewId
  return command.kind === 'delete' && isDefault ? 'defaultView' : null
}

/** Sends a command and shows what came of it. Meanwhile the configuration that the server copies or removes stands still. */
export async function carryOut(
  context: Context,
  command: ViewManagement,
  send: () => Promise<GridView | null>,
): Promise<GridView | null> {
  const { views } = context.session
  const source = command.kind === 'duplicate' || command.kind === 'delete' ? command.viewId : undefined
  const release = source === undefined ? () => {} : views.holdSends(source)
  try {
    if (source !== undefined) await views.waitForViewSends(source)
    const view = await send()
    await showCommand(context, command, view)
    return view
  } finally {
    release()
  }
}

/** The view that the server made or renamed, by its answer. Throws when it refused. */
export function answeredView(
  command: ViewManagement,
  before: GridView | undefined,
  { code, data }: ServerAnswer,
): GridView | null {
  if (code !== CODE.ok) throw new ViewCommandError('failed', code)
  const view = changedView(command, before, data as GridView | null | undefined)
  if (makesView(command) && !view?.viewId) throw new ViewCommandError('uncertain')
  return view
}

/** Not every answer to a new name brings the view along. */
export function changedView(
  command: ViewManagement,
  before: GridView | undefined,
  answered: GridView | null | undefined,
): GridView | null {
  return answered ?? (command.kind === 'rename' && before ? { ...before, name: command.name } : null)
}

/** Shows what a command did. A new view begins with what the server made it from, so that it opens at once. */
export async function showCommand(
  { session, now }: Context,
  command: ViewManagement,
  view: GridView | null,
): Promise<void> {
  const { persistence, tableId, views } = session
  await views.confirmed(command, view)
  if (!view || !makesView(command)) return
  const source =
    command.kind === 'duplicate' ? await persistence.viewConfig.get(tableId, command.viewId) : undefined
  const config = source?.shared?.config ?? source?.config ?? {}
  const columns = source?.shared?.columns ?? source?.columns ?? columnsOfTable({ session })
  const shared = { config, columns }
  const { viewId } = view
  await persistence.viewConfig.put({ tableId, viewId, config, columns, shared, updatedAt: now() })
}
