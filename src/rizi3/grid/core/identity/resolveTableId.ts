import { isTerminalCode } from '../model/contract.ts'
import { getRuntime } from '../runtime.ts'
import { gridTrace } from '../trace.ts'
import { withinTime } from '../withinTime.ts'
import { readRowInitMode } from './rowInitMode.ts'
import { lookupTableId, rememberTableId } from './tableIds.ts'

/** Where a block's table belongs. */
export interface TableParent {
  /** It stands in a memo. */
  embedded: boolean
  /** The memo's id on the server, */
  parentId?: string
  /** or its local id while it has none. */
  parentLocalId?: string
  workspaceId?: string
}

/** Why a table has no id yet: for now, or because the server refused for good. */
type IdentityFailure = 'retry-later' | 'terminal'

const SAVE_URL = '/npc/v1/note/auth/save'
/** The kinds of documents as the server numbers them. */
const FROM_TYPE = { embedded: 12, standalone: 11 }

const failures = new Map<string, IdentityFailure>()
const underWay = new Map<string, Promise<string>>()

export const identityFailureOf = (localId: string): IdentityFailure | undefined => failures.get(localId)

/**
 * Has the server make the table of a block, or find the one that it has made. Gives its id, or an empty text; then
 * `identityFailureOf` tells why. Never rejects.
 */
export async function resolveTableId(localId: string, parent?: TableParent): Promise<string> {
  if (!localId) {
    gridTrace('resolve: 没有 localId，无从下手')
    return ''
  }
  const known = lookupTableId(localId)
  if (known) {
    gridTrace('resolve: 命中缓存', { localId, tableId: known })
    return known
  }
  const account = getRuntime().cacheKey ?? ''
  const key = JSON.stringify([account, localId])
  const running = underWay.get(key)
  if (running) {
    gridTrace('resolve: 复用进行中的请求（并发去重）', { localId })
    return running
  }
  gridTrace('resolve: 开始解析（save 按 localId upsert）', { localId })
  const resolving = save(account, localId, parent).finally(() => underWay.delete(key))
  underWay.set(key, resolving)
  const tableId = await resolving
  if (tableId) {
    rememberTableId(localId, tableId)
    gridTrace('resolve: 成功', { localId, tableId })
  } else {
    gridTrace('resolve: 失败，拿不到 tableId', { localId })
  }
  return tableId
}

async function save(
  account: string,
  localId: string,
  { embedded = false, parentId, parentLocalId, workspaceId }: Partial<TableParent> = {},
): Promise<string> {
  const fail = (failure: IdentityFailure): string => {
    failures.set(localId, failure)
    return ''
  }
  if (!account) {
    gridTrace('save: 身份未就绪，等待重试', { localId })
    return fail('retry-later')
  }
  const parent = parentId ? { parentId } : parentLocalId ? { parentLocalId } : undefined
  gridTrace('save: 发出（按 localId upsert，不传 title 以免覆盖）', { localId, embedded, ...parent })
  try {
    const { request } = getRuntime()
    if (!request) throw new Error('no way to the server')
    const asked = request({
      url: SAVE_URL,
      method: 'POST',
      data: {
        localId,
        fromType: embedded ? FROM_TYPE.embedded : FROM_TYPE.standalone,
        ...(readRowInitMode(account, localId) === 'server' && { initializeGridRows: true }),
        metaChange: true,
        businessVersion: Date.now(),
        version: '3',
        ...parent,
        ...(workspaceId && { workspaceId }),
      },
    })
    const answer = await withinTime(asked)
    gridTrace('save: 回包', { answer })
    // The answer was meant for somebody who isn't here any more.
    if (getRuntime().cacheKey !== account) return fail('retry-later')
    const { code, msg, data } = answer
    if (code !== 0) {
      console.warn('[grid] save 取 Database id 失败', { localId, code, msg })
      return fail(isTerminalCode(code) ? 'terminal' : 'retry-later')
    }
    failures.delete(localId)
    const { id } = Object(data) as { id?: unknown }
    if (typeof id === 'string' && id) return id
    console.warn('[grid] save 成功但没拿到 id', data)
    return ''
  } catch (error) {
    console.warn('[grid] save 取 Database id 异常', localId, error)
    return fail('retry-later')
  }
}
