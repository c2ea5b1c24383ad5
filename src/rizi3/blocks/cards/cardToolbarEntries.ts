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
import type { TextKey } from '../../shell/i18n.ts'

/** One action of a card. "comment", "trash" and the alignments are done for it; all others it does itself. */
export interface CardToolbarEntry {
  action: string
  labelKey: TextKey
  Icon: LucideIcon
  danger?: boolean
}

const COMMENT: CardToolbarEntry = {
  action: 'comment',
  labelKey: 'common.comment.label',
  Icon: MessageSquare,
}
const TRASH: CardToolbarEntry = {
  action: 'trash',
  labelKey: 'common.delete.label',
  Icon: Trash2,
  danger: true,
}
const CAPTION: CardToolbarEntry = {
  action: 'caption',
  labelKey: 'memo.blockcaption.label',
  Icon: Captions,
}
const EDIT: CardToolbarEntry = { action: 'edit', labelKey: 'common.edit.label', Icon: Pencil }
const DOWNLOAD: CardToolbarEntry = {
  action: 'download',
  labelKey: 'common.download.label',
  Icon: Download,
}
const FULLSCREEN: CardToolbarEntry = {
  action: 'fullscreen',
  labelKey: 'common.fullscreen.label',
  Icon: Maximize2,
}
const ALIGNMENTS: readonly CardToolbarEntry[] = [
  { action: 'align-left', labelKey: 'editor.align.left.label', Icon: TextAlignStart },
  { action: 'align-center', labelKey: 'editor.align.center.label', Icon: TextAlignCenter },
  { action: 'align-right', labelKey: 'editor.align.right.label', Icon: TextAlignEnd },
]

const OBJECT = [COMMENT, TRASH]

/** Every card that has a toolbar or a menu of the host, with the actions that it can ever have. */
const ENTRIES: Readonly<Record<string, readonly CardToolbarEntry[]>> = {
  image: [...ALIGNMENTS, CAPTION, COMMENT, TRASH],
  video: [CAPTION, ...OBJECT],
  audioBlot: OBJECT,
  fileCard: OBJECT,
  memoBlot: OBJECT,
  memoLinkBlot: OBJECT,
  mailBlot: OBJECT,
  flowBlot: OBJECT,
  surveyBlot: OBJECT,
  messageLinkBlot: OBJECT,
  mindMap: [EDIT, CAPTION, ...OBJECT],
  codeDiagram: [EDIT, DOWNLOAD, FULLSCREEN, CAPTION, ...OBJECT],
  katex: [COMMENT],
  katexBlock: [COMMENT],
  subpageIndex: OBJECT,
  gridTable: OBJECT,
  codeBlock: [],
  aiMeetingNote: [],
}

export const CARD_TYPES: ReadonlySet<string> = new Set(Object.keys(ENTRIES))

export function getCardToolbarEntries(type: string): readonly CardToolbarEntry[] {
  return (Object.hasOwn(ENTRIES, type) && ENTRIES[type]) || []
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
export const CARD_COMMAND_ACTIONS: Readonly<Record<string, string>> = {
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
