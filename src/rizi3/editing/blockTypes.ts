import { translate } from '../shell/i18n.ts'
import { type BlockType, registeredFeatures } from './features.ts'

type Attributes = Readonly<Record<string, unknown>>

const text = (insertedBy?: string): BlockType => ({ hasId: true, kind: 'text', insertedBy })

/** The blocks of the basic editor. Those of features stand in `Feature.blocks`. */
const TEXT_BLOCKS: Readonly<Record<string, BlockType>> = {
  paragraph: text('text'),
  heading: text(),
  bulletList: text('bulletList'),
  orderedList: text('orderedList'),
  taskList: text('taskList'),
  listItem: text(),
  taskItem: text('taskList'),
  blockquote: text('blockquote'),
  codeBlock: {
    hasId: true,
    kind: 'component',
    isCommentable: true,
    insertedBy: 'codeBlock',
    cardActions: [],
    minCellWidth: 360,
    hasOwnTools: true,
  },
  horizontalRule: { hasId: true, kind: 'component', insertedBy: 'divider', hasOwnTools: true },
}

let all: ReadonlyMap<string, BlockType> | undefined

/** All node types with their records. */
export function blockTypes(): ReadonlyMap<string, BlockType> {
  all ??= new Map(
    [TEXT_BLOCKS, ...registeredFeatures().map(({ blocks = {} }) => blocks)].flatMap(Object.entries),
  )
  return all
}

export function blockType(name: string): BlockType | undefined {
  return blockTypes().get(name)
}

/** The label of a block that the app's chat has as a kind of message, too. */
export const messageTypeLabel = (msgType: number) => () =>
  translate('chat.msg.type.upper.bracket.title', { msgType })

/** What stands for a block without text in quotes, searches and plain text, such as "[Image]". */
export function nodeTypePlainLabel(type: string): string {
  return blockType(type)?.label?.() ?? ''
}

/** Whether a comment can belong to a whole block of this type. */
export function isCommentableBlockType(type: string): boolean {
  return blockType(type)?.isCommentable === true
}

/** Whether a block can't be copied, deleted or commented on now: a meeting card while it records. */
export function isBlockActionLocked(type: string, attributes: Attributes): boolean {
  return blockType(type)?.isLocked?.(attributes) === true
}

/**
 * The attribute in which blocks of this type have their id. Inline nodes have an `id`, too, but another kind: a mention's is
 * the person's, who may be mentioned often.
 */
export function idAttributeOf(type: string): 'id' | 'cardId' | undefined {
  if (type === 'aiMeetingNote') return 'cardId'
  return blockType(type)?.hasId ? 'id' : undefined
}

/** The key under which hosts, comments and commands know a block. The meeting card has one of its own. */
export function getCardId({ type, attrs }: { type: { name: string }; attrs: Attributes }): string | null {
  const id = attrs[type.name === 'aiMeetingNote' ? 'cardId' : 'id']
  return typeof id === 'string' && id ? id : null
}
