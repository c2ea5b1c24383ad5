import type { GridView } from './view.ts'

/** The id of a table's default view: the preferred one when the list has it, else the one that the list marks. */
export function defaultViewId(views: readonly GridView[], preferred?: string): string | undefined {
  const view = views.find(each => each.viewId === preferred) ?? views.find(each => each.isDefault)
  return view?.viewId
}
