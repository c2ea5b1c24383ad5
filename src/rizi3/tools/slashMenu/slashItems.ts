import type { Editor } from '@tiptap/core'
import type { Selection } from '@tiptap/pm/state'
import type { LucideIcon } from 'lucide-react'
import { actionNames, findAction } from '../../editing/actions.ts'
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

/** What writes in a block. All others put a new one below. */
const WITHIN_BLOCK: Readonly<Record<string, PlaceInBlock>> = {
  formula: 'firstLine',
  mention: 'firstLine',
  date: 'firstLine',
}

/** The actions for text and lists, in order. */
const TEXT = ['text', 'heading1', 'heading2', 'heading3', 'heading4', 'taskList', 'bulletList', 'orderedList']

/** Those that insert something, in order. All others with a `slash` follow. */
const INSERTED = [
  'meeting',
  'divider',
  'table',
  'column',
  'mindMap',
  'codeDiagram',
  'gridTable',
  'blockquote',
  'formula',
  'blockFormula',
  'codeBlock',
  'memo',
  'subpageIndex',
]

/** Stands apart, below the others. */
const LAST = 'file'

/** What only the menu of a block offers: the text has its own signs for these. */
const WITHOUT_SLASH = ['mention', 'date']

/** What can be put at the caret now. */
export function getSlashCommandItems(editor: Editor): SlashCommandItem[] {
  return itemsOf([...TEXT, ...insertedNames()], editor)
}

/** What the menu of a block inserts, given the selection at each of its places. */
export function getInsertItems(
  editor: Editor,
  selectionAt: (place: PlaceInBlock) => Selection | null,
): InsertItem[] {
  const names = insertedNames()
  names.splice(names.indexOf('memo'), 0, ...WITHOUT_SLASH)
  return names.flatMap(name => {
    const place = WITHIN_BLOCK[name] ?? 'below'
    const selection = selectionAt(place)
    return selection ? itemsOf([name], editor, selection).map(item => ({ ...item, place })) : []
  })
}

function insertedNames(): string[] {
  const placed = [...TEXT, ...INSERTED, LAST]
  const others = actionNames().filter(name => !placed.includes(name) && findAction(name)?.slash)
  return [...INSERTED, ...others, LAST]
}

/** A name without an action belongs to a feature that isn't there. */
function itemsOf(names: readonly string[], editor: Editor, selection?: Selection): SlashCommandItem[] {
  return names.flatMap(key => {
    const action = findAction(key)
    if (!action || action.isAllowed?.(editor, selection) === false) return []
    const { text, icon, slash: { keywords = '', ...slash } = {} } = action
    const group = TEXT.includes(key) ? 1 : 2
    return [{ ...slash, key, label: translate(text), icon, group, keywords: keywords.split(' ') }]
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
