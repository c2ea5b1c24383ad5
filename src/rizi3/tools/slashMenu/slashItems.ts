import type { Editor } from '@tiptap/core'
import type { Selection } from '@tiptap/pm/state'
import type { LucideIcon } from 'lucide-react'
import { findAction } from '../../editing/actions.ts'
import { translate } from '../../shell/i18n.ts'

export interface SlashCommandItem {
  /** The name of its action. */
  key: string
  label: string
  icon: LucideIcon
  /** What makes the same block when it is typed at the start of a line. */
  hint?: string
  keywords: readonly string[]
  /** 1 for text and lists, 2 for what is inserted. */
  group: 1 | 2
  value?: unknown
}

/**
 * Where the menu of a block does something: at the end of its first line, which is converted or written in, on all of its
 * text, or below it, where new blocks come.
 */
export type PlaceInBlock = 'firstLine' | 'all' | 'below'

interface InsertItem extends SlashCommandItem {
  place: PlaceInBlock
}

type Entry = Pick<SlashCommandItem, 'hint' | 'group' | 'value'> & { action: string; keywords: string }

/** What writes in a block. All others put a new one below. */
const WITHIN_BLOCK: Readonly<Record<string, PlaceInBlock>> = {
  formula: 'firstLine',
  mention: 'firstLine',
  date: 'firstLine',
}

/** Every entry in order, by the name of its action. An entry shows once a feature brings that action. */
const ENTRIES: readonly Entry[] = [
  { action: 'text', group: 1, keywords: 'text paragraph 文本 段落' },
  { action: 'heading1', hint: '#', group: 1, keywords: 'h1 heading title 标题 一级' },
  { action: 'heading2', hint: '##', group: 1, keywords: 'h2 heading 标题 二级' },
  { action: 'heading3', hint: '###', group: 1, keywords: 'h3 heading subheading 标题 三级' },
  { action: 'heading4', hint: '####', group: 1, keywords: 'h4 heading 标题 四级' },
  { action: 'taskList', hint: '[]', group: 1, keywords: 'task todo checkbox 任务 待办 列表' },
  { action: 'bulletList', hint: '-', group: 1, keywords: 'bullet unordered list 无序 项目 列表' },
  { action: 'orderedList', hint: '1.', group: 1, keywords: 'ordered numbered list 有序 编号 列表' },
  { action: 'meeting', group: 2, keywords: 'meeting note 会议 纪要 会议纪要' },
  { action: 'divider', group: 2, keywords: 'divider horizontal rule 分割 分隔线' },
  { action: 'table', group: 2, value: { withHeaderRow: false }, keywords: 'table 表格' },
  { action: 'column', group: 2, keywords: 'column columns 分栏 分列' },
  { action: 'mindMap', group: 2, keywords: 'mindmap mind map tree 思维导图 脑图' },
  {
    action: 'codeDiagram',
    group: 2,
    keywords: 'diagram mermaid plantuml uml flowchart 图表 流程图 时序图',
  },
  { action: 'gridTable', group: 2, keywords: 'database grid base 多维表格 数据库 数据表' },
  { action: 'blockquote', group: 2, keywords: 'blockquote quote 引用 引号' },
  { action: 'formula', group: 2, keywords: 'math formula equation latex inline 公式 行内 数学' },
  { action: 'blockFormula', group: 2, keywords: 'math formula equation latex block display 公式 块级 数学' },
  { action: 'codeBlock', group: 2, keywords: 'code codeblock 代码 代码块' },
  { action: 'memo', group: 2, keywords: 'memo link 备忘录 笔记 引用' },
  { action: 'subpageIndex', group: 2, keywords: 'subpage index 子文档 目录' },
  { action: 'file', group: 2, keywords: 'file upload 文件 上传' },
]

/** What only the menu of a block offers: the text has its own signs for these. */
const WITHOUT_SLASH: readonly Entry[] = [
  { action: 'mention', group: 2, keywords: '' },
  { action: 'date', group: 2, keywords: '' },
]

/** What can be put at the caret now. */
export function getSlashCommandItems(editor: Editor): SlashCommandItem[] {
  return itemsOf(ENTRIES, editor)
}

/** What the menu of a block inserts, given the selection at each of its places. */
export function getInsertItems(
  editor: Editor,
  selectionAt: (place: PlaceInBlock) => Selection | null,
): InsertItem[] {
  return [...ENTRIES, ...WITHOUT_SLASH]
    .filter(({ group }) => group === 2)
    .flatMap(entry => {
      const place = WITHIN_BLOCK[entry.action] ?? 'below'
      const selection = selectionAt(place)
      return selection ? itemsOf([entry], editor, selection).map(item => ({ ...item, place })) : []
    })
}

function itemsOf(entries: readonly Entry[], editor: Editor, selection?: Selection): SlashCommandItem[] {
  return entries.flatMap(({ action: key, keywords, ...entry }) => {
    const action = findAction(key)
    if (!action || action.isAllowed?.(editor, selection) === false) return []
    const label = translate(action.text)
    return [{ ...entry, key, label, icon: action.icon, keywords: keywords.split(' ') }]
  })
}

export function filterSlashCommandItems(
  items: readonly SlashCommandItem[],
  query: string,
): readonly SlashCommandItem[] {
  const wanted = query.toLowerCase()
  const fits = (text: string) => text.toLowerCase().includes(wanted)
  return items.filter(({ label, keywords }) => fits(label) || keywords.some(fits))
}
