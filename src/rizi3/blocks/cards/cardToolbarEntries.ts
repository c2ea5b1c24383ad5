import {
  Captions,
  Download,
  type LucideIcon,
  Maximize2,
  MessageSquare,
  Pencil,
  TextAlignCenter,
  TextAlignEnd,
  TextAlignStart,
  Trash2,
} from 'lucide-react'
import { blockType } from '../../editing/blockTypes.ts'
import type { CardAction } from '../../editing/features.ts'
import type { TextKey } from '../../shell/i18n.ts'

export interface CardToolbarEntry {
  action: CardAction
  labelKey: TextKey
  Icon: LucideIcon
  danger?: boolean
}

const ENTRIES: Readonly<Record<CardAction, Omit<CardToolbarEntry, 'action'>>> = {
  'align-left': { labelKey: 'editor.align.left.label', Icon: TextAlignStart },
  'align-center': { labelKey: 'editor.align.center.label', Icon: TextAlignCenter },
  'align-right': { labelKey: 'editor.align.right.label', Icon: TextAlignEnd },
  edit: { labelKey: 'common.edit.label', Icon: Pencil },
  download: { labelKey: 'common.download.label', Icon: Download },
  fullscreen: { labelKey: 'common.fullscreen.label', Icon: Maximize2 },
  caption: { labelKey: 'memo.blockcaption.label', Icon: Captions },
  comment: { labelKey: 'common.comment.label', Icon: MessageSquare },
  trash: { labelKey: 'common.delete.label', Icon: Trash2, danger: true },
}

/** The actions that a card of this type can ever have. */
export function getCardToolbarEntries(type: string): readonly CardToolbarEntry[] {
  return blockType(type)?.cardActions?.map(action => ({ action, ...ENTRIES[action] })) ?? []
}

export interface CardConditions {
  /** What the card itself can do now. */
  enabled: ReadonlySet<string>
  editable: boolean
  commentAvailable: boolean
}

export function isCardToolbarEntryAvailable(
  { action }: CardToolbarEntry,
  { enabled, editable, commentAvailable }: CardConditions,
): boolean {
  if (action === 'comment') return commentAvailable
  if (action === 'trash' || action.startsWith('align-')) return editable
  return enabled.has(action)
}

/** The host's names of these actions. */
export const CARD_COMMAND_ACTIONS: Readonly<Record<string, CardAction>> = {
  comment: 'comment',
  delete: 'trash',
  alignLeft: 'align-left',
  alignCenter: 'align-center',
  alignRight: 'align-right',
  caption: 'caption',
  edit: 'edit',
  download: 'download',
  expand: 'fullscreen',
}

export function cardCommandOf(action: string): string | undefined {
  return Object.keys(CARD_COMMAND_ACTIONS).find(command => CARD_COMMAND_ACTIONS[command] === action)
}
