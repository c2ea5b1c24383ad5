import { getOrAdd } from '../../../common/getOrAdd.ts'
import { isRecord } from '../../../common/isRecord.ts'
import { hostBus } from '../../shell/bus/hostBus.ts'
import { gridTrace } from '../core/index.ts'
import {
  GRID_IN_EVENTS,
  type GridInEvent,
  type GridOutEvent,
  PANEL_SCOPED_IN,
  TABLE_SCOPED_IN,
} from './gridCommands.ts'

declare module '../../shell/bus/hostEvents.ts' {
  interface ToHost extends Record<GridOutEvent, Readonly<Record<string, unknown>>> {}
  interface ToPage extends Record<GridInEvent, unknown> {}
}

/** What a host sends is unknown until its handler has checked it. */
export type GridPayload = Readonly<Record<string, unknown>>
export type GridCommandListener = (payload: GridPayload) => void

/** A command in either direction, for developers. */
export interface GridCommandRecord {
  seq: number
  time: number
  direction: 'in' | 'out'
  command: string
  payload: unknown
}

const KEPT_RECORDS = 500
const listeners = new Map<GridInEvent, Set<GridCommandListener>>()
const records: GridCommandRecord[] = []
let seq = 0

export const gridCommandRecords = (): readonly GridCommandRecord[] => records

export function onGridCommand(name: GridInEvent, listener: GridCommandListener): () => void {
  const ofName = getOrAdd(listeners, name, () => new Set())
  ofName.add(listener)
  return () => void ofName.delete(listener)
}

/** Delivers one command of the host to everything on the page that listens to it. */
export function dispatchInboundGridCommand(name: GridInEvent, content: unknown): void {
  const payload = readPayload(name, content)
  record('in', name, payload)
  const handlers = [...(listeners.get(name) ?? [])]
  gridTrace(`← ${name}（处理者 ${handlers.length}）`, payload)
  if (!handlers.length) console.warn(`[grid] 收到 ${name}，但当前没有代码在处理它。\n${whyUnheard(name)}`)
  for (const handler of handlers) {
    try {
      handler(payload)
    } catch (error) {
      console.warn(`[grid] 处理入站命令 ${name} 抛错`, error)
    }
  }
}

export function emitGridEvent(name: GridOutEvent, payload: GridPayload): void {
  record('out', name, payload)
  hostBus.emit(name, payload)
}

function record(direction: 'in' | 'out', command: string, payload: unknown) {
  records.push({ seq: ++seq, time: Math.round(performance.now()), direction, command, payload })
  if (records.length > KEPT_RECORDS) records.shift()
}

/** Native hosts may send JSON text. */
function readPayload(name: GridInEvent, content: unknown): GridPayload {
  let value = content
  if (typeof value === 'string') {
    try {
      value = JSON.parse(value)
    } catch {
      return {}
    }
  }
  return isRecord(value) ? (withoutLeftOut(value, AS_GIVEN[name]) as GridPayload) : {}
}

/**
 * Where null is a value: an empty cell, a new row, no filter, no grouping, no history. A view's lists can't be null. There it is
 * kept so that such changes are refused: without them, the rest might only take away the filter.
 */
const NULLABLE = ['value', 'rowId', 'filter', 'grouping', 'history', 'sorts', 'columns', 'columnOrder']

/** Cells by column, and what the server answered: null is a value there, too. */
const AS_GIVEN: Partial<Record<GridInEvent, string>> = {
  [GRID_IN_EVENTS.rowCommit]: 'changes',
  [GRID_IN_EVENTS.queueSettle]: 'data',
}

/** Everywhere else, hosts write null for what they leave out, at any depth. */
function withoutLeftOut(content: unknown, asGiven?: string): unknown {
  if (Array.isArray(content)) return content.map(each => withoutLeftOut(each, asGiven))
  if (!isRecord(content)) return content
  const members = Object.entries(content).filter(([name, value]) => value !== null || NULLABLE.includes(name))
  return Object.fromEntries(
    members.map(([name, value]) => [name, name === asGiven ? value : withoutLeftOut(value, asGiven)]),
  )
}

function whyUnheard(name: GridInEvent): string {
  if (TABLE_SCOPED_IN.has(name)) {
    return [
      '这是**表级**命令，表格挂载期间一直有人听 —— 所以 N=0 说明',
      '当前没有表格挂载（页面还在加载 / 表格已卸载 / 打开的不是表格页），与面板无关。',
      '发命令前请确认表格已经出现（我们挂载后会推一条 editor.grid.schema，可以拿它当就绪信号）。',
    ].join('\n')
  }
  if (PANEL_SCOPED_IN.has(name)) {
    return [
      '这是**面板级**命令，监听是「我们发出 xxx.panel 时」才注册的 —— 所以 N=0 说明',
      '对应面板没有打开、已关闭、或被别的面板顶掉。',
      '请先触发出我们的 xxx.panel（点单元格 / 点行首展开 / 点工具栏按钮），再回吐结果。',
    ].join('\n')
  }
  return [
    '这条命令没有登记作用域（gridCommands 的 TABLE_SCOPED_IN / PANEL_SCOPED_IN），',
    '无法给出原因 —— 请补上分类。',
  ].join('\n')
}
