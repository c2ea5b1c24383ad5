import { saveFile } from '../../../common/saveFile.ts'
import { getSubAppName } from '../../shell/container.ts'
import type { ExportFile } from '../ui/runtimeHooks.ts'
import { GRID_OUT_EVENTS } from './gridCommands.ts'
import { emitGridEvent } from './gridEvents.ts'
import { isNativeHostMode } from './hostMode.ts'

/** Beyond this size the native app's bridge may stall. */
const LARGE_KB = 1024

const pageId = Math.random().toString(36).slice(2, 8)
let deliveries = 0

/** Saves an exported file. Logs each delivery, because several pages of one host may listen to the same command. */
export function saveExportFile(file: ExportFile): void {
  const count = ++deliveries
  const details = {
    page: pageId,
    count,
    subApp: getSubAppName() ?? '(读不到：宿主按 _source 过滤事件将失效)',
    sinceLoadMs: Math.round(performance.now()),
    name: file.name,
    sizeKb: kilobytes(file),
    begins: file.content.slice(0, 120),
  }
  const { stack } = new Error('delivery')
  if (isBlocked()) {
    console.warn(`[grid] ⛔ 拦下第 ${count} 次落盘（localStorage grid.blockExport=1）`, details, stack)
    return
  }
  console.warn(`[grid] ⬇️ 第 ${count} 次落盘（会真的下载）`, details, stack)
  deliverExportFile(file)
}

export function deliverExportFile({ name, mime, content }: ExportFile): void {
  if (isNativeHostMode()) {
    const size = kilobytes({ content })
    if (size > LARGE_KB) console.warn(`[grid] 导出内容 ${size}KB，经事件桥过给宿主可能卡顿`, name)
    emitGridEvent(GRID_OUT_EVENTS.exportFile, { name, mime, content })
    return
  }
  saveFile(new Blob([content], { type: mime }), name)
}

const kilobytes = ({ content }: Pick<ExportFile, 'content'>) => Math.round(content.length / 1024)

function isBlocked(): boolean {
  try {
    return localStorage.getItem('grid.blockExport') === '1'
  } catch {
    return false
  }
}
