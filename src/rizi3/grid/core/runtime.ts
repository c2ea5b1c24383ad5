import type { ApiEnvelope } from './model/answer.ts'
import type { GridField } from './model/field.ts'
import type { CellValue } from './model/row.ts'

/**
 * What connects the grid to its host. Every hook may be missing. Areas that need further hooks add them in their own
 * folder by declaration merging.
 */
export interface GridRuntime {
  /** Sends a request to the grid's server; `databaseTableId` lets the host route it. */
  request?(request: ServerRequest): Promise<ApiEnvelope>
  t?(key: string, values?: Record<string, unknown>): string
  /** The account that stored data belongs to. Without one nothing is kept beyond the page. */
  readonly cacheKey?: string
  readonly currentUserId?: string
  onError?(report: GridErrorReport): void
  /** Field types whose cells are shown and edited outside the core, by type. */
  fields?: Readonly<Record<string, FieldImplementation>>
}

export interface ServerRequest {
  url: string
  method: string
  data: unknown
  databaseTableId?: string
}

/** An error that the host shows to the person. */
export interface GridErrorReport {
  kind:
    | 'saveFailed'
    | 'loadFailed'
    | 'permissionDenied'
    | 'limitExceeded'
    | 'unsupportedClipboard'
    | 'unknown'
  /** The operation that failed. */
  step?: string
  message: string
  detail?: unknown
}

/** How the cells of one field type work when the core can't know it, such as names of persons. */
export interface FieldImplementation {
  /** Records that the cells refer to, loaded once. */
  refs?: { load(): Promise<readonly unknown[]>; redrawOnLoad?: boolean }
  toText?(value: CellValue, field: GridField, refs: readonly unknown[]): string
}

let runtime: GridRuntime = {}

/**
 * Adds hooks to the page's runtime. A hook given as a getter stays one, so that it follows the host's current account.
 */
export function configureGrid(hooks: GridRuntime): void {
  if (hooks.fields) void warnOfUnknownTypes(Object.keys(hooks.fields))
  runtime = Object.defineProperties(
    {},
    { ...Object.getOwnPropertyDescriptors(runtime), ...Object.getOwnPropertyDescriptors(hooks) },
  )
}

/** Memos without a table need this file, but not the table of field types. */
async function warnOfUnknownTypes(types: readonly string[]) {
  const { hasSpec } = await import('./model/fieldTypes.ts')
  for (const uidt of types) {
    if (hasSpec(uidt)) continue
    console.warn(
      `[grid-core] 注册了 schema 里没有的字段类型 "${uidt}" —— 渲染会生效，但它不会出现在加列下拉里，也不会经 describeGridSchema() 告知 App。请先在 schema/registry 加一条声明。`,
    )
  }
}

/** The runtime now. Ask for it at each use: a kept record misses the host's later changes. */
export function getRuntime(): GridRuntime {
  return runtime
}

/** A text of the grid; the key itself while no host has given texts. */
export function t(key: string, values?: Record<string, unknown>): string {
  return runtime.t?.(key, values) ?? key
}

export function reportError(report: GridErrorReport): void {
  runtime.onError?.(report)
}
