import type { Node } from '@tiptap/pm/model'
import {
  ClipboardList,
  File,
  Film,
  Image,
  ListChecks,
  type LucideIcon,
  Mail,
  MessageSquare,
  Music,
  Square,
  Workflow,
} from 'lucide-react'
import { findAction } from '../../editing/actions.ts'

/** Blocks that are inserted by an action of another name, or by none at all. */
const ACTIONS: Readonly<Record<string, string>> = {
  paragraph: 'text',
  taskItem: 'taskList',
  horizontalRule: 'divider',
  columns: 'column',
  katexBlock: 'blockFormula',
  aiMeetingNote: 'meeting',
  memoBlot: 'memo',
  memoLinkBlot: 'memo',
}

const ICONS: Readonly<Record<string, LucideIcon>> = {
  image: Image,
  video: Film,
  audioBlot: Music,
  fileCard: File,
  imageUpload: File,
  mailBlot: Mail,
  messageLinkBlot: MessageSquare,
  flowBlot: Workflow,
  sopBlot: ListChecks,
  surveyBlot: ClipboardList,
}

/** The name of the action that inserts such a block. `parent` tells the kind of a list item. */
export function blockKind({ type, attrs }: Node, parent: Node): string {
  if (type.name === 'heading') return `heading${Math.min(Math.max(Number(attrs.level) || 1, 1), 4)}`
  if (type.name === 'listItem') return parent.type.name
  return ACTIONS[type.name] ?? type.name
}

export function blockIcon(node: Node, parent: Node): LucideIcon {
  return ICONS[node.type.name] ?? findAction(blockKind(node, parent))?.icon ?? Square
}
