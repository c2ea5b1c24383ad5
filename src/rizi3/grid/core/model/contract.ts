/**
 * What the grid and its server both count on: limits, codes, addresses and names. Nobody else repeats these values.
 */

/** Most rows and fields of one table, and of one that may be edited offline. */
export const MAX_TOTAL_ROWS = 20_000
export const MAX_FIELDS = 200
export const OFFLINE_ROW_LIMIT = MAX_TOTAL_ROWS
export const OFFLINE_COL_LIMIT = MAX_FIELDS

/** How long a failed write waits, by the number of its failures; later ones wait the last time. */
export const RETRY_DELAYS_MS: readonly number[] = [1_000, 2_000, 5_000, 10_000, 30_000, 60_000]

/** Unsent writes older than this are dropped, and their number is reported. */
export const MAX_OPERATION_AGE_MS = 30 * 24 * 60 * 60 * 1000

export const STORAGE_OPEN_TIMEOUT_MS = 10_000

export const CODE = {
  ok: 0,
  badRequest: 40000,
  refused: 40003,
  tokenExpired: 40100,
  forbidden: 40300,
  notFound: 40400,
  failed: 50000,
} as const

const TERMINAL_CODES: ReadonlySet<number | undefined> = new Set([
  CODE.badRequest,
  CODE.refused,
  CODE.forbidden,
  403,
  CODE.notFound,
  404,
])

/** Whether the server refused for good. Anything else but success may succeed later. */
export function isTerminalCode(code: number | undefined): boolean {
  return TERMINAL_CODES.has(code)
}

export const GRID_PATH = '/note/auth/grid/'

/** The server's operations and their paths. */
export const GRID_API = {
  'table/create': `${GRID_PATH}table/create`,
  'table/get': `${GRID_PATH}table/get`,
  'field/create': `${GRID_PATH}field/create`,
  'field/update': `${GRID_PATH}field/update`,
  'field/delete': `${GRID_PATH}field/delete`,
  'field/convert': `${GRID_PATH}field/convert`,
  'field/restore': `${GRID_PATH}field/restore`,
  'view/create': `${GRID_PATH}view/create`,
  'view/get': `${GRID_PATH}view/get`,
  'view/update': `${GRID_PATH}view/update`,
  'view/delete': `${GRID_PATH}view/delete`,
  'view/duplicate': `${GRID_PATH}view/duplicate`,
  'view/reorder': `${GRID_PATH}view/reorder`,
  'view/config': `${GRID_PATH}view/config`,
  'sync/snapshot': `${GRID_PATH}sync/snapshot`,
  'sync/changes': `${GRID_PATH}sync/changes`,
  'row/page': `${GRID_PATH}row/page`,
  'row/create': `${GRID_PATH}row/create`,
  'row/update-cells': `${GRID_PATH}row/update-cells`,
  'row/delete': `${GRID_PATH}row/delete`,
  'row/reorder': `${GRID_PATH}row/reorder`,
  'history/row-timeline': `${GRID_PATH}history/row-timeline`,
  'history/revert': `${GRID_PATH}history/revert`,
} as const

export type GridOperation = keyof typeof GRID_API

export const GRID_SOCKET_PATH = '/grid-socket/'

export const GRID_SOCKET_EVENTS = {
  op: 'grid:op',
  presenceSnapshot: 'grid:presence_snapshot',
  presenceJoin: 'grid:presence_join',
  presenceLeave: 'grid:presence_leave',
  presenceCursor: 'grid:presence_cursor',
  authChanged: 'grid:auth_changed',
  revoked: 'grid:revoked',
  /** The only one that the page sends. */
  cursor: 'grid:cursor',
} as const

export const CURSOR_THROTTLE_MS = 200

/** Begins the ids of fields made here before the server knows their table; no server's id begins so. */
export const LOCAL_FIELD_PREFIX = 'lfld_'
