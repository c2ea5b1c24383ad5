import { blockType, isBlockActionLocked, isCommentableBlockType } from '../../editing/blockTypes.ts'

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

/** What a user can do to a whole block. */
export function getBlockActions(
  type: string,
  attributes: Readonly<Record<string, unknown>>,
  { editable = false, commentAvailable = false, anchorSupported = false }: BlockActionContext,
): Set<BlockAction> {
  const kind = blockType(type)?.kind
  if (kind === 'reference') return new Set(editable && commentAvailable ? ['comment'] : [])
  const isFree = !isBlockActionLocked(type, attributes)
  const isMessageLink = type === 'messageLinkBlot'
  const actions = new Set<BlockAction>()
  const offer = (...some: BlockAction[]) => some.forEach(action => void actions.add(action))

  if (commentAvailable && isCommentableBlockType(type) && !isMessageLink && isFree) offer('comment')
  if (type === 'subpageIndex') {
    if (editable) offer('delete')
    return actions
  }
  if (!editable || !kind || kind === 'upload' || kind === 'part') return actions
  if (isFree) offer('copy', 'cut', 'delete')
  if (isMessageLink && commentAvailable) offer('comment')
  if (anchorSupported && !isMessageLink) offer('copyAnchor')
  if (kind === 'text') offer('convert', 'insert', 'blockquote', 'indentAlign', 'color')
  return actions
}
