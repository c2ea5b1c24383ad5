/** The grid commands that a host sends, by their names in this code. */
export const GRID_IN_EVENTS = {
  schema: 'editor.grid.schema',
  fieldCreate: 'editor.grid.field.create',
  fieldUpdate: 'editor.grid.field.update',
  fieldDelete: 'editor.grid.field.delete',
  rowNew: 'editor.grid.row.new',
  row: 'editor.grid.row',
  rowCommit: 'editor.grid.row.commit',
  valueCommit: 'editor.grid.value.commit',
  attachmentAdd: 'editor.grid.attachment.add',
  attachmentDelete: 'editor.grid.attachment.delete',
  tableAction: 'editor.grid.table.action',
  tableClose: 'editor.grid.table.close',
  filterChange: 'editor.grid.filter.change',
  sortChange: 'editor.grid.sort.change',
  groupChange: 'editor.grid.group.change',
  queue: 'editor.grid.queue',
  queueSettle: 'editor.grid.queue.settle',
} as const

/** The grid events that a host hears. */
export const GRID_OUT_EVENTS = {
  schema: 'editor.grid.schema',
  row: 'editor.grid.row',
  rowPanel: 'editor.grid.row.panel',
  valuePanel: 'editor.grid.value.panel',
  fieldPanel: 'editor.grid.field.panel',
  sortPanel: 'editor.grid.sort.panel',
  filterPanel: 'editor.grid.filter.panel',
  groupPanel: 'editor.grid.group.panel',
  attachmentAdd: 'editor.grid.attachment.add',
  attachmentDelete: 'editor.grid.attachment.delete',
  attachmentPanel: 'editor.grid.attachment.panel',
  tablePanel: 'editor.grid.table.panel',
  tableResult: 'editor.grid.table.result',
  queue: 'editor.grid.queue',
  queueChanged: 'editor.grid.queue.changed',
  exportFile: 'editor.grid.export.file',
  stateless: 'editor.content.stateless',
} as const

export type GridInEvent = (typeof GRID_IN_EVENTS)[keyof typeof GRID_IN_EVENTS]
export type GridOutEvent = (typeof GRID_OUT_EVENTS)[keyof typeof GRID_OUT_EVENTS]

/** Which commands name a table, which answer a panel that the page has opened, and which concern the whole page. */
export const GRID_IN_LANES: Readonly<Record<GridInEvent, 'page' | 'table' | 'session'>> = {
  'editor.grid.schema': 'page',
  'editor.grid.field.create': 'table',
  'editor.grid.field.update': 'table',
  'editor.grid.field.delete': 'table',
  'editor.grid.row.new': 'table',
  'editor.grid.row': 'table',
  'editor.grid.row.commit': 'session',
  'editor.grid.value.commit': 'session',
  'editor.grid.attachment.add': 'session',
  'editor.grid.attachment.delete': 'session',
  'editor.grid.table.action': 'session',
  'editor.grid.table.close': 'session',
  'editor.grid.filter.change': 'table',
  'editor.grid.sort.change': 'table',
  'editor.grid.group.change': 'table',
  'editor.grid.queue': 'table',
  'editor.grid.queue.settle': 'table',
}

const inLane = (lane: string) =>
  new Set(Object.values(GRID_IN_EVENTS).filter(name => GRID_IN_LANES[name] === lane))

/** Heard for as long as a table is mounted. */
export const TABLE_SCOPED_IN: ReadonlySet<string> = inLane('table')
/** Heard only while a panel is open. */
export const PANEL_SCOPED_IN: ReadonlySet<string> = inLane('session')
