import {
  describeGridSchema,
  dispatchPresence,
  dumpGridTrace,
  getRuntime,
  gridSessions,
  resetPresence,
} from '../core/index.ts'
import { type GridInEvent, GRID_IN_EVENTS as IN, GRID_OUT_EVENTS as OUT } from './gridCommands.ts'
import {
  dispatchInboundGridCommand,
  type GridCommandRecord,
  type GridPayload,
  gridCommandRecords,
} from './gridEvents.ts'
import { describeFieldForHost } from './hostFields.ts'

const HELP = `orvikGridSim 记录宿主与表格之间的每条命令，也能扮演宿主：
  log() / last() / records()                     命令记录
  trace()                                        表格自己的跟踪记录，排查问题时请附上
  send(event, payload)                           像宿主一样发一条命令
  askSchema() / schema()                         询问 / 直接返回表格能力
  askFields()                                    当前表的列
  getContent('markdown' | 'html' | 'text')       当前表的内容（copy() 已由它取代）
  presence(['u1', 'u2'])                         伪造在线名单，[] 清空
  addField('金额', 'NUMBER') / updateField(fieldId, { name: '总额' }) / deleteField(fieldId)
  setValue(rowId, fieldId, value)                值面板的回吐
  commitRow(rowId | null, { [fieldId]: value }) / navigateRow(rowId, 'next') / deleteRow(rowId)
  setFilter(value) / setSort([{ fieldId, direction: 'asc' }]) / setGroup({ fieldId, direction: 'asc' })
面板的回吐只在页面发出对应的 xxx.panel 之后才有人听；网址加 simulateApp=1 让页面把自己当作在原生宿主里。`

/** For developers, in the console: shows the commands between host and tables, and plays the host. */
export function installGridSim(): void {
  Object.assign(globalThis, { orvikGridSim })
}

const orvikGridSim = {
  log() {
    const records = gridCommandRecords()
    if (records.length) console.table(records.map(toLine))
    else console.log('[gridSim] 还没有任何命令。表格挂载后至少会有一条 editor.grid.schema')
    return records
  },
  last: () => gridCommandRecords().at(-1),
  records: gridCommandRecords,
  trace: dumpGridTrace,
  send: (event: GridInEvent, payload?: GridPayload) => dispatchInboundGridCommand(event, payload),

  askSchema: () => dispatchInboundGridCommand(IN.schema, {}),
  schema: describeGridSchema,
  askFields() {
    const sessions = gridSessions.active().map(key => gridSessions.peek(key))
    const session = sessions.find(each => each?.tableId === tableId())
    return session?.store.snapshot().fields.map(field => describeFieldForHost(field)) ?? []
  },
  getContent: (format: 'markdown' | 'html' | 'text' = 'html') =>
    getRuntime().mountedTableContent?.(tableId())?.contentAs(format),
  copy: () => orvikGridSim.getContent(),
  presence(userIds: readonly string[]) {
    resetPresence(tableId())
    for (const userId of userIds) dispatchPresence(tableId(), { kind: 'join', userId })
  },

  addField: (name: string, uidt: string, colConfig?: object) =>
    toTable(IN.fieldCreate, { name, uidt, colConfig }),
  updateField: (fieldId: string, patch: object) => toTable(IN.fieldUpdate, { ...patch, fieldId }),
  deleteField: (fieldId: string) => toTable(IN.fieldDelete, { fieldId }),
  setFilter: (value: unknown) => toTable(IN.filterChange, { value }),
  setSort: (value: unknown) => toTable(IN.sortChange, { value }),
  setGroup: (value: unknown) => toTable(IN.groupChange, { value }),

  setValue: (rowId: string, fieldId: string, value: unknown) =>
    toPanel(OUT.valuePanel, IN.valueCommit, { rowId, fieldId, value }),
  commitRow: (rowId: string | null, changes: object) => toRowPanel(rowId, { action: 'commit', changes }),
  navigateRow: (rowId: string, direction: 'prev' | 'next') =>
    toRowPanel(rowId, { action: 'navigate', direction }),
  deleteRow: (rowId: string) => toRowPanel(rowId, { action: 'delete' }),

  help: () => console.log(HELP),
}

function toLine({ seq, time, direction, command, payload }: GridCommandRecord) {
  const content = JSON.stringify(payload)?.slice(0, 120)
  return { '#': seq, 毫秒: time, 方向: direction, 命令: command, 载荷: content }
}

/** What the page last told the host with an event that names its table. */
const lastSent = (name: string) =>
  gridCommandRecords()
    .map(each => (each.direction === 'out' && each.command === name ? (each.payload as GridPayload) : {}))
    .findLast(payload => payload.tableId)

/** The table that was mounted last. */
const tableId = () => String(lastSent(OUT.schema)?.tableId ?? '')

const toTable = (name: GridInEvent, content: GridPayload) =>
  dispatchInboundGridCommand(name, { tableId: tableId(), ...content })

/** Answers the panel that the page asked for last. */
function toPanel(panel: string, name: GridInEvent, content: GridPayload) {
  const { sessionId, tableId: ofTable } = lastSent(panel) ?? {}
  dispatchInboundGridCommand(name, { sessionId, tableId: ofTable, ...content })
}

const toRowPanel = (rowId: string | null, content: GridPayload) =>
  toPanel(OUT.rowPanel, IN.rowCommit, { rowId, ...content })
