type Attributes = Readonly<Record<string, unknown>>

/** What kind of block a node type is: its actions follow from that. Types without one have none. */
export const BLOCK_ACTION_CATEGORY: Readonly<Record<string, 'text' | 'component' | 'upload'>> = {
  ...categoryOf('text', [
    'paragraph',
    'heading',
    'bulletList',
    'orderedList',
    'taskList',
    'listItem',
    'taskItem',
    'blockquote',
  ]),
  ...categoryOf('component', [
    'horizontalRule',
    'table',
    'columns',
    'codeBlock',
    'image',
    'video',
    'fileCard',
    'audioBlot',
    'customBlot',
    'memoBlot',
    'memoLinkBlot',
    'messageLinkBlot',
    'mailBlot',
    'flowBlot',
    'sopBlot',
    'surveyBlot',
    'subpageIndex',
    'mindMap',
    'codeDiagram',
    'katexBlock',
    'gridTable',
    'aiMeetingNote',
  ]),
  ...categoryOf('upload', ['imageUpload']),
}

function categoryOf<Category extends string>(category: Category, types: readonly string[]) {
  return Object.fromEntries(types.map(type => [type, category]))
}

/** A comment holds its block by the block's own id, which it can't where other blocks stand inside. */
const NOT_COMMENTED = ['horizontalRule', 'table', 'columns']

/** Whether a comment can belong to a whole block of this type. */
export function isCommentableBlockType(type: string): boolean {
  if (type === 'katex') return true
  return BLOCK_ACTION_CATEGORY[type] === 'component' && !NOT_COMMENTED.includes(type)
}

/** Whether a block can't be copied, deleted or commented on now: a meeting card while it records. */
export function isBlockActionLocked(type: string, { recordingStatus }: Attributes): boolean {
  return type === 'aiMeetingNote' && /^(recording|paused)$/i.test(String(recordingStatus))
}

/** The key under which hosts, comments and commands know a block. The meeting card has one of its own. */
export function getCardId({ type, attrs }: { type: { name: string }; attrs: Attributes }): string | null {
  const id = attrs[type.name === 'aiMeetingNote' ? 'cardId' : 'id']
  return typeof id === 'string' && id ? id : null
}
