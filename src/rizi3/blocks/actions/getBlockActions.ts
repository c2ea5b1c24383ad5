import { BLOCK_ACTION_CATEGORY, isBlockActionLocked, isCommentableBlockType } from './blockTypes.ts'

export type BlockAction =
  | 'comment'
  | 'copy'
  | 'cut'
  | 'delete'
  | 'copyAnchor'
  | 'convert'
  | 'insert'
  | 'blockquote'
  | 'indentAlign'
  | 'color'

interface BlockActionContext {
  editable?: boolean
  commentAvailable?: boolean
  /** Whether links to a block can be made. */
  anchorSupported?: boolean
}

/** These belong to objects elsewhere in the app. */
const ONLY_COMMENTED = ['mailBlot', 'flowBlot', 'surveyBlot', 'katexBlock']

/** What a user can do to a whole block. */
export function getBlockActions(
  type: string,
  attributes: Readonly<Record<string, unknown>>,
  { editable = false, commentAvailable = false, anchorSupported = false }: BlockActionContext,
): Set<BlockAction> {
  if (ONLY_COMMENTED.includes(type)) return new Set(editable && commentAvailable ? ['comment'] : [])
  const category = BLOCK_ACTION_CATEGORY[type]
  const isFree = !isBlockActionLocked(type, attributes)
  const isMessageLink = type === 'messageLinkBlot'
  const actions = new Set<BlockAction>()
  const offer = (...some: BlockAction[]) => some.forEach(action => void actions.add(action))

  if (commentAvailable && isCommentableBlockType(type) && !isMessageLink && isFree) offer('comment')
  if (type === 'subpageIndex') {
    if (editable) offer('delete')
    return actions
  }
  if (!editable || !category || category === 'upload') return actions
  if (isFree) offer('copy', 'cut', 'delete')
  if (isMessageLink && commentAvailable) offer('comment')
  if (anchorSupported && !isMessageLink) offer('copyAnchor')
  if (category === 'text') offer('convert', 'insert', 'blockquote', 'indentAlign', 'color')
  return actions
}
